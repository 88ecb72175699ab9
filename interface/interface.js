// The player's own interface: mpv fills the window and draws its own controller on the picture, and everything the
// viewer does goes to mpv. Its own are Ctrl+N, for another window, Ctrl+M, for the mini player, the preview over the
// seek bar, dragging the window by the picture, opening what is dropped on it, and what mpv does not do by itself: it
// plays torrents, leaves a silent disk, says why a film stands still, and gives the window its title and arrow.
// interface/README.md describes what is used here.
//
// Sections: Starting mpv · What plays · Opening films · Asking mpv, telling the viewer · How a film ends · The place in
// a film · Disks and servers that do not answer · Quitting · Torrents · The window · Previews · Other windows · Keys,
// pointer and wheel · What mpv tells · Start. The last two show what calls the others.
const mpv = native("mpv");

// --- Starting mpv -----------------------------------------------------------------------------------

// In seconds. Where mpv has read less than `nearEnd` ahead, a film is taken to end soon, or to break off. So it has to
// read files further ahead than that: else each moment of them would look like their end.
const nearEnd = 2;
const readAhead = 2.5;

const options = [
    ["osc", true],
    ["input-default-bindings", true],
    ["idle", true],
    ["keep-open", true],
    ["force-window", true],  // the controller is there without a film, too
    ["script-opts", "osc-idlescreen=no"],
    ["demuxer-readahead-secs", readAhead],  // of files
    ["audio-fallback-to-null", true],  // else it skips music where there is no sound output, and forgets the place
    ["metadata-codepage", "auto"],  // old songs have titles that are not UTF-8
    ["watch-later-directory", "~~/watch_later"],  // where mpv's key Q keeps the place in the film
    // And what else mpv keeps by itself, but for "vf", in which the player has filters of its own, "pause", which would
    // hold up a film that was opened to go on, and what concerns the window.
    ["watch-later-options", "osd-level,speed,edition,volume,mute,audio-delay,gamma,brightness,contrast,saturation," +
        "hue,deinterlace,af,panscan,aid,vid,sid,sub-delay,sub-speed,sub-pos,sub-visibility,sub-scale," +
        "sub-use-margins,sub-ass-force-margins,sub-ass-vsfilter-aspect-compat,sub-ass-override,ab-loop-a,ab-loop-b," +
        "video-aspect-override"],
];
const observed = [
    ["fullscreen", "flag"], ["eof-reached", "flag"], ["volume", "double"], ["mute", "flag"],
    ["playlist-pos", "int64"], ["playlist-playing-pos", "int64"], ["paused-for-cache", "flag"], ["seeking", "flag"],
    ["pause", "flag"],
    ["time-pos", "int64"],  // changes once a second while a film plays
    ["demuxer-cache-duration", "int64"],  // changes in a file only where nothing more comes, and behind jumps
    ["cursor-autohide", "string"], ["ontop", "flag"], ["media-title", "string"],
];
// What the viewer has set, for another core.
const lasting = { volume: null, mute: null, fullscreen: null, ontop: null };

// mpv.conf may say "sub-file=…" for "sub-files-append=…", and "slang-set=…" for "slang=…".
const fullName = (name) =>
    name.replace(/^(script|glsl-shader|(audio|cover-art|external|sub)-file)$/, "$1s-append").replace(/-set$/, "");

let staysIdle = false;  // the viewer wants an empty window

// The viewer's mpv.conf, as [name, value] pairs.
function viewerOptions() {
    try {
        const { options } = mpv.userMpvConf();
        staysIdle = options.some(([name, value]) => name === "idle" && value !== "no");
        // With "idle=no" the window would close before a link, or another core's film, is loaded.
        return options.filter(([name, value]) => name !== "idle" || value !== "no")
            .map(([name, value]) => [fullName(name), value]);
    } catch (error) {
        setTimeout(() => report(`mpv.conf is not read: ${error.message}`), 0);  // once there is mpv to show it
        return [];
    }
}

// Lets mpv show texts before its first film has a picture. That film comes some 30 ms later for it.
const speaksAtOnce = ["force-window", "immediate"];

// "glsl-shaders-append=…" and the like: mpv has a command for them, once it runs.
const listChange = /^(?!ao-pcm-)(.+)-(append|add|pre|clr|remove|toggle)$/;

function changeList([name, value]) {
    const [, list, operation] = listChange.exec(name);
    try {
        mpv.command("change-list", [list, operation, value]);
    } catch (error) {
        console.error(`A line of mpv.conf is left out: '${name}': ${error.message}`);
    }
}

// One of script-opts, whose value may have commas: mpv wants to know how many bytes it has.
function withLength(option) {
    const [name, ...rest] = option.split("=");
    const value = rest.join("=");
    return rest.length === 0 ? name : `${name}=%${encodeURIComponent(value).replace(/%../g, ".").length}%${value}`;
}

// mpv allows a comma at the end of script-opts, but then nothing can be added behind it. Where a value has its
// length before it, the comma may belong to that.
const withoutLastComma = (list) => (/%\d+%/.test(list) ? list : list.replace(/,+$/, ""));

// mpv starts its scripts before it takes commands. So "scripts=a" and "scripts-append=b" become "scripts=a:b",
// and script-opts likewise.
function joinScriptLists(viewers) {
    const lists = new Map(options);
    return viewers.map(([name, value]) => {
        const [, list, operation] = /^(scripts|script-opts)-(append|add)$/.exec(name) ?? [null, name];
        let added = value;
        if (list === "script-opts") added = operation === "append" ? withLength(value) : withoutLastComma(value);
        const before = operation && lists.get(list);
        lists.set(list, before ? before + (list === "scripts" ? ":" : ",") + added : added);
        return [list, lists.get(list)];
    });
}

// Starts mpv, without those of the viewer's options that it refuses. False when it cannot play, which is
// reported.
function start(viewers) {
    const joined = joinScriptLists(viewers);
    const changesList = ([name]) => listChange.test(name);
    try {
        mpv.init([...options, ...joined.filter((option) => !changesList(option))], observed);
        joined.filter(changesList).forEach(changeList);
        tell("set", "border", "yes");  // else mpv's controller has a title bar as well
        return true;
    } catch (error) {
        const isRefused = ([name, value]) => error.message.includes(`'${name}' to '${value}'`);
        const accepted = viewers.filter((_, i) => !isRefused(joined[i]));
        if (accepted.length < viewers.length) {
            console.error(`A line of mpv.conf is left out: ${error.message}`);
            return start(accepted);
        }
        report(`Nothing can be played: ${error.message}`);
        return false;
    }
}

// --- What plays -------------------------------------------------------------------------------------

let playlist = [];  // its addresses
let titles = [];  // what the viewer's list calls them, if it does
let ids = [];  // mpv's numbers for them, as far as it has told
// In there, of the film that mpv has begun last. Once that has left the list: half-way between its neighbours.
let position = -1;
let isAtEnd = false;  // the last picture of the last film stays

// What is known of a film; of most, only found out while it plays.
const noFilm = {
    id: undefined,  // mpv's number for it
    address: "",
    opens: false,  // it is still being opened
    delay: undefined,  // why it waits before that
    hasEnded: true,  // mpv has left it …
    end: undefined,  // … for this reason
    size: undefined,  // of its file, as it opened
    source: undefined,  // what mpv reads: of a web video the links that yt-dlp has found
    start: NaN,  // mpv's "start" as it opened
    beganAtEnd: undefined,  // no picture was left of it where it went on
    second: undefined,  // its "time-pos", as mpv has told it last
    place: undefined,  // how far the viewer has come in it …
    lastPlace: undefined,  // … which stands here once a jump was taken back to there
    returnedTo: undefined,  // where it went on from, if the viewer had left it for another film
    startBehindEnd: undefined,  // where mpv was to go on, if the film is shorter than that
    restartedFrom: undefined,  // where it had gone on from, if nothing lay behind that and it was begun anew
    breaksOff: "",  // what there is to say if it ends here, too early
    hasJumped: false,  // it ends behind a jump
    isLost: undefined,  // its file could not be read any more at that end, if the disk has answered
    hasStopped: false,  // its torrent's download has, before the film was complete
    keepOpen: null,  // the viewer's "keep-open", while it is to stay where it breaks off
    hasStayed: false,  // it did
    soughtOutput: -Infinity,  // when mpv was last asked for a sound output …
    seeksOutput: false,  // … and whether it has yet to answer
    pictured: undefined,  // the place of the last picture, in a film whose sound is a link of its own …
    reached: undefined,  // … how far mpv has read that …
    waits: [],  // … and how far whenever its server sent nothing for a while
    jump: undefined,  // in a link, until it has come there: { place, left, wasPaused }
    isRefused: false,  // its server has refused such a jump, and it is not yet known why
    repeated: undefined,  // the place of the last such jump that was made once more
};
let film = { ...noFilm };  // the one that mpv has begun last

// Else the viewer has opened another one since, and mpv may have begun that without having said so yet. If mpv hung as
// the film began, `ids` lacks it.
const isInList = () => film.id !== undefined && (ids.includes(film.id) ||
    property(`playlist/${property("playlist-playing-pos")}/id`, "int64") === film.id);

const placeBefore = () => Math.ceil(position) - 1;
const placeAfter = () => Math.floor(position) + 1;

function readPlaylist(source = "playlist") {
    const entries = JSON.parse(property(source));
    if (!entries) return;  // mpv hangs, or has not told of what `load` has added
    const id = ids[position];
    playlist = entries.map(({ filename }) => filename);
    titles = entries.map(({ title }) => title);
    ids = entries.map((entry) => entry.id);
    const next = entries.findIndex(({ current }) => current);
    if (ids.includes(id)) position = ids.indexOf(id);
    else if (next >= 0) position = next - 0.5;
    else if (id) position = entries.length - 0.5;  // it was the last one
}

function beginFilm({ playlist_entry_id: id }) {
    const loaded = (ids.includes(id) ? playlist[ids.indexOf(id)] : playlist[ids.length]) ?? "";
    readPlaylist();
    position = ids.includes(id) ? ids.indexOf(id) : Math.min(placeAfter(), playlist.length - 1);
    if (film.hasStayed) tell("set", "pause", "no");  // the last one, at its break
    const { end } = film;
    // A folder, or an HLS film whose server refuses it, may have left the list by now, for what it names.
    const address = (ids.includes(id) ? "" : firstOf(loaded)) || playlist[position];
    const isReopened = address === reopenedFilm;  // mpv may have begun the next one before it is told
    film = { ...noFilm, id, address: address ?? "", opens: true, hasEnded: false,
        restartedFrom: isReopened ? reopenedFrom : undefined, jump: interruptedJump };
    if (end === "eof" && film.address === brokenOff) brokenOff = "";  // the list has come round to it
    if (isReopened) reopenedFrom = undefined;
    interruptedJump = undefined;
    invite(false);
    keepTorrents(film.address);
    followOpening(film);
    if (!waitsForTracks && !mayYetGoOn()) quitByHeldKey();
}

const haveLinks = (sources) => sources.some((source) => source.includes("://") && !source.startsWith("file:"));

// HLS and DASH. Such a film may be whole though it ends early: a part may have a clock of its own.
const isInParts = () => /^(multi\/)?(hls|dash)/.test(property("file-format"));

// Of web videos the picture and the sound are often links of their own.
const hasTrackLinks = () => haveLinks([film.address]) && /^multi\/(?!hls|dash)/.test(property("file-format"));

const isFilm = () => property("current-tracks/video/albumart", "flag") === false;  // no music with a cover
const isBook = () => !isFilm() && property("duration", "double") > 600;  // to be heard in parts; songs begin anew

// A song's cover comes with the header, and shows that alone.
const hasPicture = () => property("video-params/pixelformat") && !property("current-tracks/video/albumart", "flag");
const hasBegun = () => Boolean(hasPicture() || property("audio-params"));

// The viewer has switched off the sound of a song or book. mpv counts it as ended then: if there is a cover, it shows
// that at 0, and goes on to the next one.
const isUnheard = () => property("options/aid") === "no" && !hasPicture() &&
    JSON.parse(property("track-list") ?? "[]").some(({ type }) => type === "audio");
const hasCover = () => property("current-tracks/video/albumart", "flag") === true;

const invitation = "Drop a film or a link here";
let invites = false;

function invite(on) {
    if (invites === on || property("osd-msg1") !== (on ? "" : invitation)) return;  // the text may be the viewer's own
    invites = on;
    tell("set", "osd-msg1", on ? invitation : "");
    // If it has drawn within the last 50 ms, mpv lets this wait for its next event, and nothing may come.
    if (on) setTimeout(() => tell("keypress", "MOUSE_LEAVE"), 100);
}

// mpv has nothing to play, or had nothing when it said so.
function followIdleness() {
    if (resumed) return resumePlaylist();
    if (finishedOpenings < openings || !property("idle-active", "flag")) return;
    if (heldKey) return ui.close();
    const hasEnded = film.end === "eof" && mayBeWhole();
    if (hasEnded && !staysIdle && property("keep-open") === "no") return ui.close();
    invite(true);
}

// --- Opening films ----------------------------------------------------------------------------------

// mpv plays web videos with yt-dlp, and by itself looks for it on PATH alone: enough if somebody deletes the
// copy that is found here. The viewer's own choice stays.
async function locateYtdlp() {
    const { path } = await native("ytdlp").ytdlpStatus();
    // One that hangs cannot tell. The next one is told before it plays them.
    if (path === null || property("script-opts")?.includes("ytdl_hook-ytdl_path=") !== false) return;
    tell("change-list", "script-opts", "append", `ytdl_hook-ytdl_path=${path}:yt-dlp`);
}

// mpv goes on with the film where the viewer left a list. Films that it gets one by one are none to it: it begins the
// first. In a PLS list quotes keep blanks at the ends of names, which are whole lines.
const listHead = "memory://[playlist]\nFile=";
const listOf = (sources) => listHead + sources.map((source) => `"${source}"`).join("\nFile=");
const firstOf = (address) => (address.startsWith(listHead) ? address.split("\n")[1].slice(6, -1) : address);
const isList = (sources) =>
    sources.length > 1 && sources.every((source) => /^(file:\/\/)?\/[^\n]*$/.test(source) && !isTorrent(source)) &&
    property("access-references", "flag") !== false;  // else mpv reads none

let openedSources = "";  // what the viewer has opened last …
let opensList = false;  // … and whether that is a folder or a list
let openings = 0;  // the last one counts: what was opened before it gives way
let finishedOpenings = 0;  // is less while something is being opened

// Makes the sources the playlist: a film, perhaps with subtitles for it, or several. A torrent takes a while, and what
// is opened meanwhile wins.
async function open(all, endsPause = () => false) {
    if (all.length === 0) return;
    const films = filmsAmong(all);
    const sources = films.length > 0 ? films : all;
    const subtitles = films.length === 1 ? all.filter(isSubtitle) : [];  // of several films mpv finds each one's own
    const own = ++openings;
    nextSubtitles = [];
    invite(false);
    const isWanted = () => own === openings;
    if (haveLinks(sources)) await locateYtdlp();
    let place = "replace";
    for (const source of isList(sources) ? [listOf(sources)] : sources) {
        const address = isTorrent(source) ? await openTorrent(source, isWanted, place === "replace") : source;
        if (!isWanted()) return;
        if (address === null) continue;
        if (place === "replace") playlistTorrents.clear();
        if (isTorrent(source)) playlistTorrents.add(address);
        if (place === "replace" || isTorrent(source)) keepTorrents(place === "replace" ? address : property("path"));
        const plays = place === "replace" && endsPause();
        if (place === "replace") {
            keepPlaceInOpenFilm(address, sources.length === 1);
            openedSources = all.join("\n");
        }
        load(address, place, subtitles);
        if (plays) tell("set", "pause", "no");  // only now: mpv pauses again at a film's end
        place = "append";
        if (hang) await hang;  // else each further film would cost a moment, and be lost with this mpv
        if (!isWanted()) return;
    }
    finishedOpenings = own;
    if (place === "append") leaveSilentFilm();
    else if (property("idle-active", "flag")) invite(true);  // none of them is played
}

function load(address, place, subtitles = [], start = "") {
    if (place === "replace") [playlist, titles, ids, position, resumed, folderless] = [[], [], [], -1, null, ""];
    if (resumed) return resumed.addresses.push(address);
    if (place === "append") readPlaylist("known-playlist");  // from now on it is unknown for a moment
    playlist.push(address);
    const words = [address, place];
    const own = [];
    const subtitleList = subtitles.map((file) => file.replaceAll(":", "\\:")).join(":");
    if (subtitleList) own.push(withLength(`sub-files-add=${subtitleList}`), "sid=auto");  // else others may be on
    if (place === "replace") openedByViewer = address;
    // However long a piece takes, the film has not ended; and no proxy can reach the player's own server.
    if (playlistTorrents.has(address)) own.push("network-timeout=0", "stream-lavf-o-append=http_proxy=");
    if (address === folderless) own.push("autoload-files=no");
    if (start) own.push(`start=${start}`);
    if (own.length > 0) words.push(own.join(","));
    try {
        mpv.command(address.startsWith(listHead) ? "loadlist" : "loadfile", words);
    } catch (error) {
        logFailure(error);
        followHang(error);
        if (hang && place === "replace") wanted = 0;
    }
}

// A film that has ended has left mpv paused. What the viewer pauses while a torrent is opened stays so.
function openAtOnce(sources) {
    const wasPaused = property("pause", "flag") !== false;
    open(sources, () => wasPaused || property("eof-reached", "flag"));
}

// What mpv takes for subtitles when it is dropped on its own window. A link may have a token behind the file's name.
const isSubtitle = (source) => {
    const isOne = (name) => /\.(utf-?8?|idx|sub|srt|rt|ssa|ass|mks|vtt|sup|scc|smi|lrc|pgs)$/i.test(name);
    return !isTorrent(source) && (isOne(source) || (haveLinks([source]) && isOne(source.replace(/[?#].*/s, ""))));
};

// The second row is from DVDs and Blu-rays, the third from the cards of cameras and phones, with small copies of films.
const isBesideFilm = (source) => isSubtitle(source) || /\.(nfo|txt|md5|sfv|db|ini|log|pdf)$/i.test(source) ||
    /\.(ifo|bup|bdmv|mpls|clpi|bdjo|jar|crt)$/i.test(source) ||
    /\.(bdm|mpl|cpi|vpl|tdt|tid|moi|thm|lrv|lrf|aae)$/i.test(source);

// Downloaded folders also hold links to their makers' pages, which mpv would follow.
const comesWithDownload = (source) => !haveLinks([source]) &&
    /\.(url|webloc|desktop|lnk|html?|torrent|exe|bat|sha\d*|par2|xml|json|docx?|odt|rtf|epub)$/i.test(source);

const isStationList = (source) => /\.(m3u8?|pls)$/i.test(source);

const isToPlay = (source) => isTorrent(source) || !comesWithDownload(source);

// The desktop opens them with the player, but this interface installs none. To mpv they are archives of unknown files.
function withoutPlugins(sources) {
    const isPlugin = (source) => /\.qvplugin$/i.test(source);
    for (const plugin of sources.filter(isPlugin)) report(`${plugin} is a plugin, which this interface cannot install`);
    return sources.filter((source) => !isPlugin(source));
}

// Somebody may have chosen all files of a downloaded folder. Links and lists alone are radio stations.
function filmsAmong(sources) {
    const all = sources.filter((source) => !isBesideFilm(source));
    const films = all.filter(isToPlay);
    return films.every(isStationList) ? all : films;
}

const isPicture = (source) => /\.(jpe?g|jfif|png|webp|bmp|tiff?|tbn|heic|heif|avif|jxl)$/i.test(source);
// Photos of phones that mpv refuses. Between a holiday's films each would leave a message over the next one.
const isUnreadablePicture = (source) => /\.(heic|heif)$/i.test(source);
// As players and music shops name them: "Folder.jpg", "Some Film-poster.jpg".
const isCover = (source) => isPicture(source) &&
    /(^|[/-])(cover|folder|front|back|poster|fanart|backdrop|banner|landscape|thumb|albumart\w*)\d*\.\w+$/i.test(source);

// Of a folder mpv plays all files. A film's subtitles by themselves would end the evening: they come behind it. And a
// cover would show between the films, but in an album of photos it is one of them.
function leaveOutWhatIsBesideFilms() {
    const entries = playlistEntries();
    const sources = entries.map(({ filename }) => filename);
    // A folder of links and lists alone, perhaps with a cover, holds radio stations.
    const isStation = (source) => haveLinks([source]) || isStationList(source);
    const isOfFolder = (source) => !isStation(source) && !isBesideFilm(source) && !comesWithDownload(source);
    const hasMore = sources.some((source) => isOfFolder(source) && !isCover(source));
    const isBeside = (source) => isBesideFilm(source) || (hasMore && comesWithDownload(source));
    const hasFilms = sources.some((source) => !isBeside(source) && !isPicture(source));
    const isLeftOutBesideFilms = (source) => isCover(source) || isUnreadablePicture(source);
    const staysOut = sources.map((source) => isBeside(source) || (hasFilms && isLeftOutBesideFilms(source)));
    if (!staysOut.includes(false)) return;
    const begun = entries.findIndex(({ current }) => current);
    if (staysOut[begun]) {  // before the others are removed: mpv would have opened it by then
        const next = staysOut.indexOf(false, begun);
        tell("playlist-play-index", next < 0 ? staysOut.indexOf(false) : next);
    }
    leaveOut(staysOut, (isOut) => isOut);
    // With a place of its own the folder would begin there each time.
    if (staysOut[begun]) tell("delete-watch-later-config", sources[begun]);
}

function addSubtitles(source) {
    try {
        mpv.command("sub-add", [source]);
    } catch (error) {
        followHang(error);
        const isLate = isSilence(error);  // mpv still adds them when they come
        report(`${source} is not shown${isLate ? " yet: its disk or server is slow to answer"
                                               : ": its subtitles cannot be read"}`, source);
    }
}

let nextSubtitles = [];  // for the film that mpv is about to begin

// What the viewer drops on a film, or opens with the player while one plays. What plays already goes on.
function openWithFilm(all) {
    const sources = withoutPlugins(all);
    if (sources.length === 0) return;
    const films = filmsAmong(sources);
    const subtitles = sources.filter(isSubtitle);
    const areFiles = !haveLinks(sources) && !sources.some(isTorrent);
    const isSame = areFiles && (opensList || openedByViewer) && sources.join("\n") === openedSources;
    const isItsFile = areFiles && films.length === 1 && films[0] === property("path");
    const staysOpen = property("playlist-pos", "int64") === property("playlist-playing-pos", "int64");
    // Behind a jump to there mpv pauses up to 2 s before the end. Of a recording without a length, what has been read
    // counts as that.
    const { eof } = cacheState();
    const isNearEnd = eof && property("pause", "flag") && property("time-remaining", "double") < 3;
    const isOver = standsAtEnd() || isNearEnd;
    // mpv may have begun it without having said so yet, and would not find its place a second time.
    const isOpen = !film.hasEnded || property("path") !== null;
    // Until it has opened, mpv would look in vain for the place in a list that it is told of twice.
    const isToOpen = isSame && openedByViewer !== "" && property("idle-active", "flag") === false;
    const plays = isToOpen || ((isSame || isItsFile) && staysOpen && !isOver && isOpen);
    const areSubtitles = subtitles.length > 0 && !films.some(isToPlay);
    const isToBegin = (film.hasEnded || openedByViewer !== "") &&
        (finishedOpenings < openings || property("idle-active", "flag") === false);
    if (areSubtitles && isToBegin) return nextSubtitles.push(...subtitles);
    const areForFilm = areSubtitles && !film.hasEnded;
    if (!plays && !areForFilm) return openAtOnce(sources);
    if (!isSame) subtitles.forEach(addSubtitles);
    if (!plays) return;
    finishedOpenings = ++openings;  // and what was to be opened in its place is not
    tell("set", "pause", "no");
}

// In milliseconds, as in host/launches.cpp: whoever quits this soon after a launch has not seen yet what it opened. The
// launch opens that in a window of its own then.
const reactionTime = 500;
let seenFilm = film;  // the last one before something else was opened, or one that broke off before the next …
let unseenUntil = 0;  // … and until when what came then counts as unseen

// What a server that does not answer is to send, unless that goes on where it made room for another film.
const isStillAwaited = () => film.opens && openedByViewer !== "" && !isToGoOn() && !mayYetGoOn();

// Whether what came then has begun, and counts. In subtitles that were dropped in an archive, say, there is nothing to
// play.
const isNextSeen = () => film !== seenFilm && performance.now() > unseenUntil && !isStillAwaited() &&
    !(film.place === undefined && property("idle-active", "flag"));

function openNext(sources) {
    if (isNextSeen()) seenFilm = film;
    unseenUntil = performance.now() + reactionTime;
    openWithFilm(sources);
}

// A launch whose player closes at once opens a window itself.
const openLater = ({ sources }) => (quits ? ui.close() : openNext(sources));

function openDropped({ addresses }) {
    const sources = addresses.map((address) => (address.startsWith("file:") ? pathOf(address) : address));
    if (!quits) return openNext(sources);
    openWindow(sources).then((fault) => fault && console.error(fault));
}

function decoded(text, otherwise = text) {
    try {
        return decodeURIComponent(text);
    } catch {
        return otherwise;  // it is not in UTF-8
    }
}

const pathOf = (address) => decoded(address.replace(/^file:(\/\/[^/]*)?/, ""), address);

// --- Asking mpv, telling the viewer -----------------------------------------------------------------

// Null while mpv has no value for it.
function property(name, format = "string") {
    try {
        return mpv.getProperty(name, format);
    } catch (error) {
        followHang(error);
        return null;
    }
}

const playlistEntries = () => JSON.parse(property("playlist")) ?? [];
const cacheState = () => JSON.parse(property("demuxer-cache-state")) ?? {};  // of what mpv has read ahead

// While mpv hangs nothing has failed yet: it does everything later, or another core plays.
const logFailure = (error) => isSilence(error) || console.error(error.message);

// For input and passing texts, which may fail.
function tell(command, ...words) {
    try {
        mpv.command(command, words);
    } catch (error) {
        logFailure(error);
        followHang(error);
    }
}

// A link may carry the name and password for its server, or a token. That is longer than what tells films apart. Lists
// of paid television have the login in the path: "http://server/NAME/PASSWORD/1234.ts".
const isSecret = (name, value) => value.length > 11 || /user|pass|pwd?|key|token|auth|sig|secret|code/i.test(name);
const withoutPasswords = (text) =>
    text.replace(/:\/\/[^/?#\s]*@/g, "://")
        .replace(/(:\/\/[^/?#\s]+\/)([^/?#\s]+\/){2,}(?=\d+(\.\w+)?(?![^?#:,\s]))/g, "$1…/")
        .replace(/([?&][^=&#\s]*=)([^&#\s]*[^&#\s:,.])/g,
            (pair, name, value) => (isSecret(name, value) ? `${name}…` : pair));

// The last part of its path. Where no file's name is in a link, the film's may be behind that: "watch?v=…". Lists of
// channels name each one, and many of their links end alike.
function nameOf(source) {
    if (!source.includes("://")) return source.split("/").filter(Boolean).pop() ?? source;
    const title = titles[playlist.indexOf(source)];
    if (title) return title;
    const [, path, query] = /:\/\/[^/?#]*([^?#]*)([^#]*)/.exec(source);
    const name = path.split("/").filter(Boolean).pop();
    if (!name) return source;
    return name.includes(".") ? decoded(name) : name + query;
}

// mpv breaks lines only at blanks, and would cut off a long name just where films differ.
const breakLongWords = (text) => text.replace(/(?=\S{36})(\S{0,34}[-._]|\S{35})/gu, "$1\n");
const onPicture = (text, source = film.address) =>
    breakLongWords(withoutPasswords(text.replace(source, () => nameOf(source))));

let lastReport = "";

function report(message, source) {
    const text = withoutPasswords(message);
    if (text !== lastReport) console.error(text);  // where a film breaks off, a held key brings it over and over
    lastReport = text;
    try {
        mpv.command("show-text", [onPicture(message, source), 5000]);
    } catch {  // there is no mpv, or it hangs
        ui.title(text);
        setFullscreen(false);  // which has no title bar
    }
}

const showWhileWaiting = (text) => hang ?? tell("show-text", onPicture(text), 2 * progressPeriod);

// An error tells what was being done, and its cause last: "…: No space left on device (os error 28)".
const withoutCode = (error) => error.replace(/ \(os error \d+\)$/, "");
const causeOf = (error) => withoutCode(error.split(": ").pop());

// What mpv's codes say of a source that it could not play, where nobody knows the cause.
const faults = {
    "-13": "it cannot be opened",
    "-14": "there is no sound output",
    "-16": "there is nothing in it to play",
    "-17": "it is in no known format",
};

// `entries` has one for each of the playlist's.
function leaveOut(entries, isLeftOut) {
    for (let i = entries.length - 1; i >= 0; --i) if (isLeftOut(entries[i])) tell("playlist-remove", i);
}

let isLossTold = false;

// The folder may belong to somebody else, or its disk be read-only.
function reportLoss({ error, settings, places }) {
    const all = places ? "Settings and the places in films" : "Settings";
    if (!isLossTold) report(`${settings ? all : "The places in films"} are not kept: ${withoutCode(error)}`);
    isLossTold = true;  // another core would tell it again
}

let qualities = [];  // of one HLS film, as ids in mpv's list

// Where a server refuses an HLS film's pieces, mpv takes the film for a list, and each of them for a film. In a list of
// lists others may be played. Where it refuses one quality, mpv does so with all of them.
function leaveOutPieces({ cause, segment, source, playlist_insert_id: begin, playlist_insert_num_entries: count }) {
    const entries = playlistEntries();
    const isPiece = ({ id }) => id >= begin && id < begin + count;
    const nameIn = (address) => address.replace(/[?#].*/, "").split("/").pop();  // mpv may resolve it otherwise
    const pieces = entries.filter(isPiece);
    const names = pieces.map(({ filename }) => nameIn(filename));
    if (names.every((name) => /\.m3u8?$/i.test(name))) qualities = pieces.map(({ id }) => id);
    const endings = new Set(names.map((name) => name.split(".").pop()));
    if (!names.includes(nameIn(segment)) || endings.size > 1) return;
    report(`${source} is not played: ${cause}`, source);
    leaveOut(entries, isPiece);
}

// The first that the server gives. Else the film would begin again in the next one.
function playOneQuality() {
    if (qualities.length === 0) return;
    const entries = playlistEntries();
    const current = entries.find(({ playing }) => playing)?.id;
    if (qualities.includes(current)) leaveOut(entries, ({ id }) => id !== current && qualities.includes(id));
}

// mpv does not say why it cannot open a file.
const isGone = (path) => Promise.race([mpv.releaseHash(path), sleep(patience)]).then(
    () => false,
    ({ message }) => message.endsWith("(os error 2)"));

async function reportFault({ error, cause, playlist_entry_id: id }) {
    const entries = JSON.parse(property("playlist"));
    const source = entries ? entries.find((entry) => entry.id === id)?.filename : "This source";
    if (source === undefined) return;  // it has been left out
    const name = playlistTorrents.has(source) ? "The torrent" : source;
    const isSoundOff = !cause && error === -16 && property("options/aid") === "no";  // "#" turns it off for all films
    const circumstance = isSoundOff ? " while the sound is off" : "";
    const mayBeGone = !cause && error === -13 && !haveLinks([source]);
    const fault = mayBeGone && await isGone(source) ? "there is no such file" : faults[error];
    report(`${name} is not played: ${cause ?? fault ?? "mpv gave up on it"}${circumstance}`, source);
}

// --- How a film ends --------------------------------------------------------------------------------

// mpv stays at the last film's end, and can be asked why it ends (`reportFalseEnd`). It leaves any other one at once
// (`endFilm`), so `lookAhead` and `stayAtBreak` ask beforehand whether that breaks off.

// mpv counts the rate of pictures anew with each jump.
const hasJumpedPastPictures = () => isFilm() && property("estimated-vf-fps", "double") === null;

// In seconds: most films have a keyframe more often.
const littleLeft = 30;

// Behind a jump past a film's last keyframe mpv pauses without a new picture. It may tell the time of that keyframe,
// and that it is not at the end; where little is left, it is. Else the film may still be being copied, or have few
// keyframes, and the viewer has paused.
function standsAtEnd() {
    if (property("eof-reached", "flag")) return !isUnheard();
    return property("pause", "flag") === true && property("time-remaining", "double") < littleLeft &&
        property("seeking", "flag") === false && hasJumpedPastPictures();
}

// To be called before anything depends on it: mpv reports neither each end behind a jump nor each way back from there.
function noteEnd() {
    if (hang) return;
    const isNew = !isAtEnd;  // mpv's event is yet to come
    isAtEnd = standsAtEnd();
    if (isAtEnd && isNew) film.breaksOff ||= breaksOff();
    film.hasJumped = isAtEnd && endsBehindJump();
}

// What there is to say if a film ends here, or within two seconds, although there is more of it: its server has
// sent a part only, or has been gone for longer than mpv tries to reach it; its disk fails; or it is still being
// copied. Else "".
function breaksOff() {
    // Up to where it has come. The decoder may take a whole slide show before the first picture is over. Without a
    // cache mpv tells only what is shown.
    const { eof, "fw-bytes": bytesLeft, "cache-end": reached = property("time-pos", "double") } = cacheState();
    // Else the viewer has set an earlier end, or plays backwards.
    const allIsPlayed = eof && (property("demuxer-cache-duration", "double") ?? Infinity) < nearEnd;
    const duration = property("duration", "double");
    const missing = duration - reached;
    const place = property("stream-pos", "int64") ?? Infinity;  // HLS has none
    // Also unknown once mpv has tried in vain to reach the server again, which it does where it can seek.
    const end = property("stream-end", "int64") ?? (property("seekable", "flag") ? Infinity : 0);
    if (!allIsPlayed || missing <= Math.max(10, Math.min(0.1 * duration, littleLeft))) return "";
    // A whole film may state that much more, and end with its index or a large picture.
    if (missing <= 0.1 * duration && end !== Infinity) return "";
    if (place + bytesLeft < 0.9 * end) return `breaks off: ${noMore()}`;
    if (hasTrackLinks()) return `breaks off: ${noMore()}`;
    const isKnown = isInParts() || (place !== Infinity && !property("demuxer-via-network", "flag"));
    return isKnown && isFilm() ? endsEarly : "";  // the duration of music may be a guess
}

// Whether what there is to say of it may be no fault of its disk or server.
const mayBeWhole = () => !film.breaksOff || film.breaksOff === endsEarly;

// mpv does not count cameras (rtsp://) as network.
const isFromServer = () => haveLinks([film.address]) || property("demuxer-via-network", "flag");
const noMore = () => `its ${isFromServer() ? "server sends" : "disk gives"} no more of it`;
const leadsNowhere = (address) => `${address} cannot go on there: ${noMore()}`;
const endsEarly = "ends here, before the time that it states";

let nextLook = 0;  // a timer

// mpv leaves a film that is not the last one as soon as it ends, and can then tell nothing of it. So this looks twice a
// second while the film plays, and when a stall is over: perhaps because nothing more comes.
function lookAhead(nextPause = 500) {
    clearTimeout(nextLook);
    if (!haveLinks([film.address]) && !isInParts()) return;
    if (nextPause > 0) nextLook = setTimeout(lookAhead, nextPause, 0);
    const secondsLeft = property("demuxer-cache-duration", "double");
    if (secondsLeft === null) return;
    const place = property("time-pos", "double");
    const plays = property("seeking", "flag") === false && !standsAtEnd();  // in this order
    const hasJumped = plays && film.jump;  // away from where it broke off
    const breaks = secondsLeft < nearEnd && ((!hasJumped && film.breaksOff) || breaksOff());
    if (property("path") !== film.address) return;  // mpv has gone on to the next film, and has yet to say so
    film.breaksOff = breaks;
    if (!plays || film.isRefused || performance.now() - lastJump < nextLookAfterJump) return;
    [film.place, film.jump] = [place, undefined];
    if (breaks && breaks !== endsEarly && isByYtdlp(film) && (isPaused() || renewLinks(place))) return;
    const hasGoneBack = place > 5 && place < film.returnedTo - 1;  // at the beginning mpv has perhaps yet to go there
    if (hasGoneBack) film.returnedTo = undefined;
}

// Where a file breaks off, mpv would go on to the next one and forget the place. So it stays, unless more comes.
function stayAtBreak(secondsLeft) {
    if (secondsLeft === null || hang || haveLinks([film.address])) return;
    if (film.keepOpen && property("stream-pos", "int64") === null) return;  // behind a jump to what is missing
    stayAtEnd(secondsLeft < nearEnd && (isFilm() || isBook()) && breaksOff().startsWith("breaks off"));
}

// Of a file. mpv may have gone on to the next film, and have yet to say so.
function mayEndUnheard() {
    if (haveLinks([film.address]) || property("path") !== film.address || !hasCover()) return false;
    const secondsLeft = property("time-remaining", "double") ?? Infinity;  // mpv knows little during a jump
    const isInTheMiddle = secondsLeft > nearEnd + 1 && !property("eof-reached", "flag");
    return isUnheard() || (isInTheMiddle && (film.keepOpen !== null || hasBegun()));
}

function stayAtEnd(isBreak) {
    const stays = isBreak || mayEndUnheard();
    if (stays === Boolean(film.keepOpen)) return;
    const own = film.keepOpen;
    film.keepOpen = stays ? property("keep-open") : null;
    tell("set", "file-local-options/keep-open", stays ? "always" : own);
}

// For torrents followDownload does.
const reportBreak = (address) => playingTorrent || report(`${address} ${film.breaksOff}`);

const isByYtdlp = ({ address, source = address }) => source !== address;
const isPaused = () => property("pause", "flag") !== false;

let renewedFilm = "";  // the last one that was opened anew for this:
let interruptedJump;  // what it is to jump to then, until it begins

// The links to a web video lead nowhere after some hours, as behind a long pause, and its server may be away for longer
// than mpv asks for it. So where its picture, its sound or all of it breaks off, the film is opened anew, with new
// links; and of what it opens again, mpv asks the server for longer. False if it breaks off there once more. While the
// viewer pauses, there is time.
function renewLinks(place) {
    if (isRenewedAt(place)) return false;
    renewedFilm = film.address;
    keepFormerPlace(place);
    reopenAt(place);
    return true;
}

const isRenewedAt = (place) => film.address === renewedFilm && Math.abs(place - startOf(film)) < 5;

let silence = 0;  // a timer, while mpv wants to read more

// Of a film whose picture and sound are links of their own. If the picture breaks off, the sound plays on, as it does
// behind a picture that is shorter; but at the end of that, no server falls silent. mpv may read that far, and wait
// there, minutes before the viewer comes to it.
function followTracks(isAfterWait = false) {
    if (hang || film.opens || !haveLinks([film.address]) || !/^multi\//.test(property("file-format"))) return;
    const place = property("time-pos", "double");
    const reached = property("demuxer-cache-time", "double");
    if (place === null || reached === null) return;
    film.pictured ??= startOf(film);
    // Behind the picture's end "avsync" is 0, and mpv may go on with the time of the sound. It is null without a
    // picture: behind that the first one may take a while.
    const avsync = property("avsync", "double");
    if (avsync !== 0 || place < film.pictured) film.pictured = avsync === null ? NaN : place;
    const hasEnough = property("demuxer-cache-idle", "flag");
    const isServed = hasEnough || reached !== film.reached;
    film.reached = reached;
    if (isServed) {
        clearTimeout(silence);
        silence = 0;
    }
    if (!hasEnough) silence ||= setTimeout(followTracks, patience, true);
    if (!isServed) return void (isAfterWait && (film.waits = [...film.waits, reached]));
    const soundTime = property("audio-pts", "double");  // without the viewer's delay
    const heard = soundTime === null ? null : soundTime + property("audio-delay", "double");
    if (heard === null || !isFilm()) return;
    const lacksSound = place > heard + 1;  // then mpv all but stands still
    // Between two slides mpv has read the next one.
    const lacksPicture = heard > film.pictured + 3 && (place > film.pictured || cacheState().underrun);
    const end = lacksSound ? heard : film.pictured;
    const isAwaited = (wait) => wait > end - 0.5 && wait < end + 5;  // behind any other wait more has come
    const breaksOff = film.waits.some(isAwaited) || isRenewedAt(end);
    const isNearEnd = property("duration", "double") - end < littleLeft;
    if (!(lacksSound || lacksPicture) || !breaksOff || isNearEnd || isPaused() || renewLinks(end)) return;
    [renewedFilm, film.waits] = ["", []];  // who goes on hears the rest, or sees it
    tell("set", "pause", "yes");
    report(`${film.address} breaks off: ${noMore()}`);
}

// mpv then plays on in silence, with this in place of an output. The viewer may have chosen that, too.
const lacksOutput = () => property("current-ao") === "null" && !/(^|,)null\b/.test(property("options/ao"));

let isSilenceTold = false;
const nextSearchForOutput = 2000;  // a held arrow key jumps more often

// The output may have been busy, or its server away. mpv keeps its silent one for the next films.
function searchOutput() {
    [film.soughtOutput, film.seeksOutput] = [performance.now(), true];
    tell("ao-reload");  // tells "audio-reconfig"
}

// A film plays on without a sound output, but music would be over unheard.
async function followOutput() {
    if (property("seeking", "flag") !== false || !lacksOutput()) return;  // its picture may be yet to come
    const own = film;
    const isSought = own.seeksOutput || performance.now() - own.soughtOutput < nextSearchForOutput;
    own.seeksOutput = false;
    if (!isSought) searchOutput();
    if (!hasPicture()) {
        if (isSought && !isPaused()) pauseUnheard(faults["-14"]);
        return;
    }
    if (isSilenceTold) return;
    await sleep(1000);
    if (film !== own || isSilenceTold || !lacksOutput()) return;
    isSilenceTold = true;
    report(`${own.address} plays without sound: ${faults["-14"]}`);
}

function pauseUnheard(reason) {
    film.hasStayed = true;  // so that the next one plays
    tell("set", "pause", "yes");
    report(`${film.address} is paused: ${reason}`);
}

// To be called when mpv shows an unheard song's cover.
function waitForSound() {
    const place = formerPlace();
    pauseUnheard("its sound is off");
    if (place > 0) tell("seek", place, "absolute+exact");
}

let jumps = 0;  // all that mpv has made
let lastJump = -Infinity;
const nextLookAfterJump = 500;  // between those of a held key that lead to nothing, mpv seems to play

// At a link's end mpv jumps there itself, and then pauses. So it is asked in this order, and of several jumps that lead
// to nothing the first tells whether the viewer had paused.
function noteJump() {
    if (!haveLinks([film.address])) return;
    const wasPaused = film.jump?.wasPaused ?? isPaused();
    const place = property("time-pos", "double");
    // Once a jump has led to nothing, mpv counts that of a key from the end.
    const isFromEnd = place > film.jump?.place && /\bseek +-/.test(bindingOf(lastKeys.at(-1) ?? "").cmd);
    const left = property("duration", "double") - place;
    if (isFromEnd || !(left > 1)) return;
    film.jump = { place: Math.max(0, place), left, wasPaused };  // mpv takes a place before 0 for one before the end
    isAtEnd = false;  // if it is back there at once, mpv does not tell
}

// To be asked at a link's end. If its server refuses a jump back, mpv shows the last picture when it has read that
// before, as it does behind a jump past the last keyframe; but then it has read what lies around the jump's place.
// Little behind a jump may have been played. Of those of a held key that lead ahead, the last may have led to the end.
function isJumpRefused() {
    const leadsBack = film.jump?.place < (film.place ?? film.lastPlace);
    const left = property("duration", "double") - film.jump?.place;
    if (!leadsBack || !(left > nearEnd * property("speed", "double"))) return false;
    const { "seekable-ranges": ranges = [] } = cacheState();
    const isRead = ({ start, end }) => start <= film.jump.place && film.jump.place <= end;
    return ranges.length > 0 && !ranges.some(isRead);
}

// Where the film is to go on behind such a jump: where the viewer was, or where he wanted to go if little is left there.
const placeBehindJump = (place) =>
    property("duration", "double") - place < littleLeft && isJumpRefused() ? film.jump.place : place;

// Whether a web video's server can be reached and still has its page: what it gives there is no film, or it refuses that
// to FFmpeg. Else the viewer would lose what mpv has read ahead.
const isPageThere = (address) => Promise.race([mpv.thumbGet(address, 0, true), sleep(patience)]).then(
    () => false,
    ({ message }) => /Invalid data|Server returned 4(?!04)/.test(message));

// Whether a web video's link, or that to its picture, still leads to it: then its server allows no seeking.
const isLinkGood = (source) =>
    mpv.thumbGet(source.replace(/^edl:.*;%\d+%/, ""), 0, true).then(() => true, () => false);

// Whether a web video's links lead nowhere any more, and new ones may be had.
const hasExpired = async (own) => isByYtdlp(own) && await isPageThere(own.address) && !(await isLinkGood(own.source));

// Where a server refuses a jump, mpv may read on from where it was. So if a web video's links have expired, it is opened
// anew where the viewer's last jump leads; if its server only fails, it jumps there once more. What was refused may also
// be a preview, subtitles or one part of an HLS film; then mpv comes to the place, or a keyframe or part beside it.
async function followRefusal({ error }) {  // mpv may have gone on to the next film by now
    const own = film;
    if (!own.jump || own.isRefused || own.jump.place === own.repeated || !isByYtdlp(own)) return;
    own.isRefused = true;
    await sleep(1000);  // some servers refuse all for a moment
    const isElsewhere = property("seeking", "flag") || Math.abs(property("time-pos", "double") - own.jump.place) > 10;
    const isOver = isElsewhere && /error 4(0[0-4]|10)/.test(error) && await hasExpired(own);
    own.isRefused = false;
    if (own.end === "eof" && own.jump.left > littleLeft) return returnFromNext(own);
    if (!isElsewhere || own !== film || property("eof-reached", "flag")) return;  // returnFromJump goes on
    own.repeated = own.jump.place;
    if (isOver) renewLinks(own.repeated);
    else if (/error 5/.test(error)) tell("seek", own.repeated, "absolute+exact");
}

// Where mpv reads nothing behind a refused jump, it has gone on to the next film. This leads back once: the server may
// refuse the same place again.
function returnFromNext({ id, address, jump, returnedTo }) {
    if (!ids.includes(id) || Math.abs(returnedTo - jump.place) < 1) return;
    leftAt.set(address, jump.place);
    brokenOff = address;
    tell("playlist-play-index", ids.indexOf(id));
}

// Where a jump leads to what a link or a disk no longer gives, mpv reads nothing and stands at the film's end. This
// goes back to where the viewer was; a web video jumps once more from there, with new links. Behind the end of a whole
// film it still reads the last picture, if only after a moment.
async function returnFromJump() {
    const own = film;
    // There mpv tells no more than at any end; and if its jumps are exact, it reads nothing behind that.
    if ((isInParts() || property("hr-seek") === "yes") && !haveLinks([own.address])) return;
    if (own.lastPlace === undefined) own.place ??= startOf(own) || undefined;
    const hasYetToGoOn = Math.abs(own.place - startOf(own)) < 1;
    const { place } = own;
    const duration = property("duration", "double");
    if (place === undefined || duration === null) return;
    // mpv mostly knows where the jump leads before it tells the end, but may not have said so yet.
    const staysInside = own.jump || (property("time-pos", "int64") ?? own.second) < duration - 1 || hasYetToGoOn;
    let isIdle = false;
    for (let seconds = 0; !isIdle && seconds < 10; ++seconds) {
        const jump = jumps;
        await sleep(1000);
        const { idle, "cache-end": end } = cacheState();
        if (own !== film || own.place !== place || !standsAtEnd() || idle === undefined) return;
        if (end !== undefined && !isJumpRefused()) return;
        isIdle = idle && jump === jumps;  // between those of a held key it reads nothing, either
    }
    // Behind a whole film without sound it goes on trying, and of music it reads nothing there, either.
    if (!staysInside && (!isIdle || !isFilm())) return;
    const next = placeBehindJump(place);
    [own.place, own.lastPlace] = [undefined, place];  // should nothing come there, either, this is the end
    const mayRenew = own.jump && !isRenewedAt(next) && await hasExpired(own);
    if (own !== film || own.place !== undefined) return;  // the viewer has gone on meanwhile
    if (mayRenew && renewLinks(next)) {
        interruptedJump = own.jump;
        tell("set", "pause", own.jump.wasPaused ? "yes" : "no");
        return;
    }
    own.breaksOff ||= `breaks off: ${noMore()}`;
    if (next === place) tell("seek", place, "absolute+exact");
    else own.place = place;
    if (!playingTorrent) report(leadsNowhere(own.address));  // for torrents followDownload does
}

// A jump that leads behind the end of a link, or to what its server no longer gives: mpv tells no difference once it
// has read the rest. In a file with more behind its last keyframe, any jump from there leads to the end, and so does any
// in one whose disk has gone: there mpv reads nothing. The viewer may want to go on from where he was.
function endsBehindJump() {
    if (isJumpRefused()) return true;
    const duration = property("duration", "double");
    const isFarAhead = duration - film.place > 20 * property("speed", "double");  // the place is noted twice a second
    if (!isFarAhead || !hasJumpedPastPictures()) return false;
    const readsNothing = property("stream-pos", "int64") === null;  // some whole films end with a single picture
    const { idle, "reader-pts": lastKeyframe = idle && readsNothing ? 0 : duration } = cacheState();
    return (film.isLost ?? readsNothing) || haveLinks([film.address]) || duration - lastKeyframe > littleLeft;
}

// Whether a file can no longer be read. Of a silent film whose pictures are all keyframes mpv tells no more then than
// behind a jump past its end.
const isLost = (path) => mpv.releaseHash(path).then(() => false, ({ message }) => message.includes("(os error "));

let isHeld = false;  // by the viewer, or by pauseUnheard: mpv pauses at an end itself

// A jump may lead to a song's end just as that need not stay there any more.
function mpvWouldGoOn() {
    const keepOpen = film.keepOpen ?? property("keep-open");
    const hasNext = placeAfter() in playlist || property("loop-playlist") !== "no";
    return hasNext ? keepOpen !== "always" : keepOpen === "no";
}

// mpv takes it for a plain end when a film breaks off, also when it could read its index but none of its frames.
function reportFalseEnd() {
    if (!property("eof-reached", "flag")) return;
    film.hasStayed = hasCover() ? !isHeld && mpvWouldGoOn() : Boolean(film.keepOpen);
    noteEnd();
    if (hasCover() && isUnheard()) return waitForSound();
    const path = property("path");
    const isRefused = isJumpRefused();
    const isBehindJump = isRefused || property("stream-pos", "int64") === null;
    const own = film;
    if (isBehindJump) isLost(own.address).then((isSo) => (own.isLost = isSo));
    if (isBehindJump && (reopenFromEnd(path) || (isAnother() && restartFromEnd()))) return;
    if (isBehindJump) returnFromJump();
    if (hasBegun()) {
        if (!isBehindJump || !film.breaksOff) film.breaksOff = breaksOff();
        stayAtBreak(0);  // by now mpv has read it all
        if (film.hasStayed && !film.keepOpen) return tell("set", "pause", "no");
        if (!film.hasStopped && !restartFromEnd() && film.breaksOff && !isRefused) reportBreak(path);
        return;
    }
    // The viewer may have switched off all there is, or have left the film by now.
    const optionOf = { video: "options/vid", audio: "options/aid" };
    const isSwitchedOff = ({ type, albumart }) => albumart || type === "sub" || property(optionOf[type]) === "no";
    if (JSON.parse(property("track-list") ?? "[]").every(isSwitchedOff)) return;
    const reason = property("seekable", "flag") === false
        ? "it cannot be read from front to back, and its server allows no seeking"
        : faults["-16"];
    if (hang) return;  // then mpv has told nothing
    // What has a place was played before. returnFromJump may go back to that.
    report((film.place ?? film.lastPlace) === undefined ? `${path} is not played: ${reason}` : leadsNowhere(path));
}

// --- The place in a film ----------------------------------------------------------------------------

// mpv keeps the place in a film when the viewer leaves it with Q, say (ARCHITECTURE.md tells the whole way). Here it is
// decided which place that is, if any, and where a film goes on that made room for another one in this window.
let continuedFilm = "";  // the one that goes on where it broke off, if the viewer has opened that again
let reopenedFilm = "";  // the last one that was opened anew, as only its end was left …
let reopenedFrom;  // … from this place, until it begins
const leftAt = new Map();  // by their addresses, how far the viewer had come in films that others took the place of
let openedByViewer = "";  // the film that the viewer has opened last, until it has begun
let brokenOff = "";  // the film that did last, before the next one: also ">" and "<" lead back to its place
// Until another one plays: a file that the viewer has left for the next one, or that ended right behind a jump. Any does
// so whose disk has gone.
let skipped;
const endedEarly = new Set();  // films that have, though they may be whole

// Whether little more than the credits is left behind this place.
function isSeenUpTo(place) {
    const duration = property("duration", "double");
    return duration - place <= Math.min(littleLeft, 0.05 * duration);
}

// Of a file. Behind a jump mpv tells where that leads, so a second counts when the film has gone on to it. mpv tells no
// "stream-pos" at all of some files.
function notePlace(second) {
    if (second === 0 && hasCover() && isUnheard()) return waitForSound();
    const goesOn = second === film.second + 1 && !hang && !haveLinks([film.address]);
    film.second = second;
    if (!goesOn || (film.place === undefined && property("stream-pos", "int64") === null)) return;
    film.place = second;
    // It plays again, in its folder.
    if (second > 20 && leftAt.has(film.address)) leftAt.set(film.address, isSeenUpTo(second) ? 0 : second);
}

// What mpv is to keep in place of where it is, if anything: where a film breaks off, or a jump led to nothing, it
// stands at the end. While a jump past the end waits for its disk or server, mpv tells a place behind the film, and one
// before it if sound begins there: that would count from the end. And a film that has begun anew may still be being
// copied: whoever leaves it in the first 20 s loses nothing.
function formerPlace() {
    const place = placeBehindJump(film.place ?? film.lastPlace ?? (startOf(film) || 0));
    if (isAtEnd) return film.breaksOff || film.hasStopped || film.hasJumped ? place : undefined;
    if (hang) return undefined;
    if (property("time-pos", "double") === 0 && hasCover() && isUnheard()) return film.second ?? place;
    // Where a link's server allows no seeking, mpv knows no time before the first picture.
    const isNext = isToGoOn() && property("path") === film.address;
    if (isNext) return Number(property("start")) || leftAt.get(film.address);
    const second = property("time-pos", "double") ?? (film.opens ? 0 : NaN);
    if (second < 20 && film.restartedFrom) return film.restartedFrom;
    const isPastEnd = second >= (property("duration", "double") ?? Infinity) && viewerWaits();
    return second < 0 || isPastEnd ? place : undefined;
}

// To be called before mpv keeps the present one. What it writes behind that counts.
function keepFormerPlace(place = formerPlace()) {
    if (place === undefined) return;
    tell("change-list", "file-local-options/watch-later-options", "append", "start");
    tell("set", "file-local-options/start", place);
}

const keepPlace = () => tell("write-watch-later-config");

// At the last film's end mpv must not keep the place when the viewer quits: it would show nothing but the last picture
// next time. Of a film that broke off, the rest may come then, and a series begins with the film that has a place.
const hasSeenAll = () => isAtEnd && !(placeAfter() in playlist) && !film.breaksOff && !film.hasStopped &&
    !film.hasJumped && !mayLackMore() && !lacksItsEnd() && !isArriving();

// mpv does not tell whether the last part of an HLS or DASH film has come or was refused, and may have guessed the time
// of a long recording.
const mayLackMore = () => (isBook() || (haveLinks([film.address]) && property("stream-pos", "int64") === null)) &&
    (property("time-pos", "double") ?? Infinity) < 0.9 * property("duration", "double");

// Of a copy the credits alone may be yet to come, or a little more. A whole film that states more time than it has begins
// anew from its end; but a folder would begin with it.
function lacksItsEnd() {
    const end = property("time-pos", "double");
    const isPlayed = end - film.place < 2;  // and not jumped past
    return isPlayed && playlist.length === 1 && isFilm() && !isInParts() &&
        property("duration", "double") - end > littleLeft;
}

// Of a recording or download that has grown since it was opened, the rest may be yet to come. Nothing tells one that has
// not from a whole film. Other kinds of files say how long they will be.
const isArriving = () =>
    /^(mpegts|flv)$/.test(property("file-format")) && property("file-size", "int64") > film.size;

// Opens the film anew, where mpv reads no more of it.
function reopenAt(place) {
    keepPlace();
    leftAt.set(film.address, place);  // of a private film mpv keeps none
    brokenOff = film.address;
    tell("playlist-play-index", "current");
}

// What is opened again goes on where it is: a torrent also if mpv waits there for what nobody has, and another film
// where it broke off. mpv would also begin their folder there, so it is told of no film that the viewer leaves for
// another: that goes on if it is opened again in this window.
function keepPlaceInOpenFilm(address, isAlone) {
    noteEnd();
    const isOfTorrent = playlistTorrents.has(address);
    const isSameOrItsFolder = `${film.address}/`.startsWith(address.replace(/\/*$/, "/"));
    const goesOn = isSameOrItsFolder && (isOfTorrent ? !hasSeenAll() : isAlone && isAtEnd && film.breaksOff);
    continuedFilm = goesOn && !isOfTorrent ? film.address : "";
    reopenedFilm = "";
    if (property("resume-playback") !== "yes") return;
    if (hasSeenAll()) leftAt.delete(film.address);
    const isOther = property("path") !== film.address || !isInList();
    if (film.opens || isOther) noteStart();
    if (isOther || film.hasEnded || hasSeenAll()) return;
    keepFormerPlace();
    // mpv does so by itself if the viewer wants it, except for a list.
    if (goesOn || (address.startsWith(listHead) && property("save-position-on-quit", "flag"))) keepPlace();
    if (!isFilm() && !isBook()) return;
    const place = formerPlace() ?? property("time-pos", "double");
    const isInTheMiddle = place > 20 && !isSeenUpTo(place);
    if (!isInTheMiddle || property("path") !== film.address) return;
    leftAt.set(film.address, place);
    if (film !== seenFilm) keepPlace();  // a key that quits may open another one again for its place
}

// mpv forgets a film's place as it begins to open it. It may go on to another film between two questions.
function noteStart() {
    const path = property("path");
    const start = Number(property("start"));
    const isLeft = () => !film.opens && property("playlist-playing-pos", "int64") < 0;  // its later place is known
    if (start > 20 && !isLeft() && property("path") === path) leftAt.set(path, start);
}

// Whether a film goes on where it made room for another one.
const isTakenUp = () => film.address === firstOf(openedByViewer) || film.address === brokenOff ||
    (openedByViewer !== "" && playlist.length === 1);  // it lies in the folder that was opened
const isToGoOn = () => film.opens && isTakenUp() && leftAt.has(film.address) && isInList();

// To be called when a film has opened. A place that mpv itself has kept is newer.
function returnToPlace(own = film) {
    if (own !== film) return;
    const duration = property("duration", "double");
    const start = property("start");
    const goesOn = isTakenUp();
    const place = goesOn ? leftAt.get(film.address) : undefined;
    if (hang && place !== undefined) return void hang.then(() => returnToPlace(own));
    if (goesOn) leftAt.delete(film.address);
    if (openedByViewer) opensList = film.address !== openedByViewer;
    openedByViewer = "";
    if (!(place < duration) || start !== "none") return;
    film.returnedTo = place;
    tell("seek", place, "absolute+exact");
}

// Where mpv was to go on with a film, in seconds; NaN if it began at the beginning.
const startOf = ({ returnedTo }) => returnedTo ?? Number(property("start"));

function playFromBeginning() {
    tell("seek", 0.1, "absolute");  // in HLS films a jump to 0 itself may lead to the end
    tell("set", "pause", "no");  // mpv may have come to the end, and paused
}

// Whether a shorter recording has the film's name by now. mpv may have guessed the length, and play on from there.
const isAnother = () =>
    film.startBehindEnd !== undefined && (film.place ?? film.startBehindEnd) === film.startBehindEnd;

// A film that seems to break off may be whole, and only its subtitles go on for longer. Then its end was kept as the
// place to go on from, as mpv may also do where another film is opened after the end.
function restartFromEnd() {
    const start = startOf(film);
    const beganHere = Math.abs(property("time-pos", "double") - start) < 1 || isAnother();
    const mayRestart = mayBeWhole() || film.address === continuedFilm;
    if (!mayRestart || film.restartedFrom !== undefined || !beganHere) return false;
    film.restartedFrom = start;
    playFromBeginning();
    return true;
}

// To be called when mpv has left it for the next one, which may have a place of its own.
function reopenFromBeginning() {
    [reopenedFilm, reopenedFrom] = [film.address, film.startBehindEnd];
    if (Number(property("start")) > 0) {
        tell("set", "file-local-options/resume-playback", "no");  // or the player may delete it yet
        keepPlace();
    }
    tell("playlist-play-index", position);
}

// A whole HLS film may end long before the time that it states. Then its end was kept as the place to go on from, and
// as nothing is left there, mpv would show that alone.
function reopenFromEnd(path) {
    const start = startOf(film);
    const place = film.beganAtEnd ? film.place : film.second;  // mpv may have jumped on by itself
    const hasPlayed = place - start > 1 || film.place < start - 1 || !(start > 0);
    if (!isInParts() || hasPlayed || !mayBeWhole() || reopenedFilm === path) return false;
    [reopenedFilm, reopenedFrom] = [path, start];
    keepFormerPlace(start);
    keepPlace();  // until the film is open again
    tell("playlist-play-index", "current");
    tell("set", "pause", "no");
    return true;
}

// --- Disks and servers that do not answer -----------------------------------------------------------

// In milliseconds.
const progressPeriod = 500;  // after which a text about a wait is shown anew
const patience = 3000;
const patienceWithCore = 10000;  // a disk that wakes up takes less, and so does a busy machine
const isSilence = ({ message }) => message.endsWith("mpv is waiting for a disk or server");

const sleep = (ms) => new Promise((done) => setTimeout(done, ms));

let folderless = "";  // a film that is opened without a look into its folder
let resumed = null;  // { addresses, next }: what a new core will play as soon as it is ready
let departures = 0;  // attempts to leave a silent film; the last one counts

// Why there can be no other core, if so: too many were left behind. The present one then stays.
function refusal() {
    try {
        mpv.init([], []);  // never succeeds while one runs
    } catch ({ message }) {
        return message.startsWith("too many films") ? message : null;
    }
}

// A new core can play when the last one hangs. It goes on with the film at `next`, if there is one.
function replaceCore(addresses, next) {
    const reason = refusal();
    if (reason) {
        film.opens = false;  // or the text about it would take this one's place
        report(`No other film can be played: ${reason}`);
        return false;
    }
    console.error("mpv waits for a disk or server, and starts anew.");
    [film.opens, film.hasEnded] = [false, true];
    followPointer({ type: "leave" });
    ++departures;  // the new one has its own time
    mpv.destroy();
    if (!start([...viewerOptions(), speaksAtOnce, ...Object.entries(lasting)])) return false;
    nameWindow();  // this one can show texts
    [playlist, ids, position] = [[], [], next - 1];
    if (next < addresses.length) resumed = { addresses, next };
    return true;
}

// Once mpv is idle: it would begin with the first film of what it is given before.
async function resumePlaylist() {
    const own = resumed;
    if (own && haveLinks(own.addresses)) await locateYtdlp();
    if (!own || own !== resumed) return;
    const { addresses, next } = resumed;
    resumed = null;
    for (const address of addresses) load(address, "append");
    mpv.setProperty("playlist-pos", next);
}

// To be called when mpv should go to another film: it cannot leave one whose disk or server has gone silent.
async function leaveSilentFilm(limit = patience) {
    const own = ++departures;
    let silent;
    do {
        silent = film;
        await sleep(limit);
        if (own !== departures) return;
    } while (film !== silent);
    if (silent.hasEnded) return;  // a script lets the next one wait
    const next = property("playlist-pos", "int64") ?? -1;
    if (next < 0 || (property("playlist-playing-pos", "int64") ?? next) === next) return;  // no answer proves nothing
    await sleep(progressPeriod);  // mpv may have begun to leave it only now, and then says so
    if (own !== departures || silent.hasEnded) return;
    readPlaylist();
    if (replaceCore(playlist, next)) report(`${silent.address} was left: its disk or server does not answer`);
}

// Tells the viewer why there is no picture yet.
async function followOpening(own) {
    await sleep(patience);
    for (; own === film && own.opens; await sleep(progressPeriod)) {
        if (playlistTorrents.has(own.address)) continue;  // followDownload tells
        const text = `Still opening ${own.address}: ${own.delay ?? "its disk or server is slow to answer"}`;
        if (property("force-window") === "yes" && property("vo-configured", "flag") === false) {
            ui.title(withoutPasswords(text));
            await sleep(patienceWithCore);
            if (own !== film || !own.opens) return;
            if (own.delay) continue;  // another core would wait as well
            readPlaylist();
            if (property("playlist-pos", "int64") !== position) return;  // leaveSilentFilm goes on
            if (replaceCore(playlist, position)) report(text);  // by one that can show it
            return;
        }
        showWhileWaiting(text);
        if (hang) await hang;
    }
}

let stalls = 0;  // the last one counts

// Tells the viewer why a film stands still, also behind a jump. For torrents followDownload does.
async function followStall() {
    const own = ++stalls;
    if (film.opens || playingTorrent) return;
    const waits = property("seeking", "flag") || property("paused-for-cache", "flag");  // null without a film
    if (!waits || wait?.own !== film) wait = { own: film, place: property("time-pos", "double"), end: Infinity };
    if (!waits) return;
    const isLink = haveLinks([film.address]);
    const missing = "this part has not arrived yet";
    const slow = `its ${isLink ? "server" : "disk"} is slow to answer`;
    let [grows, cause] = [false, slow];
    await sleep(patience);
    if (own === stalls && !isLink) {
        const answer = hasGrown(film.address).then((isSo) => isSo && ([grows, cause] = [true, missing]),
            () => (cause = `${missing}, or ${slow}`));
        await Promise.race([answer, sleep(progressPeriod)]);
    }
    for (; own === stalls; await sleep(progressPeriod)) {
        showWhileWaiting(`Still waiting for ${film.address}: ${cause}`);
        // Behind what is there mpv would go on with the next film.
        if (grows && !(placeAfter() in playlist)) leaveMissingPart();
    }
}

// Also some more behind it. Else mpv would open the film at its present end, and stay there when more of it comes.
const hasArrived = (address, place) => mpv.thumbGet(address, place + 10, true).then(
    (picture) => new DataView(picture.buffer, picture.byteOffset).getFloat64(0, true) > place + 5,
    () => false);

// Since mpv has read there last, as a download or recording does. Nobody tells this of private and very short files.
const hasGrown = (address) =>
    mpv.releaseHash(address).then(({ size }) => size > (property("file-size", "int64") ?? size));

let hang = null;  // while mpv answers nothing at all: a promise for when it does, or another one
let wanted = null;  // the place in the playlist to which the viewer wants to go meanwhile

function followHang(error) {
    if (hang || !isSilence(error)) return;
    hang = outlastHang().finally(() => ([hang, wanted] = [null, null]));
    readPlaylist("known-playlist");  // scripts, keys and remote commands may have changed it
}

let standstill = 0;  // a timer

// Asks mpv once when a film's time has stopped: if it answers, the film is paused, say, or waits for more data.
function followTime() {
    clearTimeout(standstill);
    standstill = setTimeout(() => property("pause"), patience);
}

// A key, a script or a remote command may have mpv read a silent disk. If that answers, mpv does all that it
// was told meanwhile. A busy machine takes less than this.
async function outlastHang() {
    const begin = performance.now();
    let isTold = false;
    for (await sleep(progressPeriod); property("pause", "flag") === null; await sleep(progressPeriod)) {
        if (wanted === null) readPlaylist("known-playlist");  // mpv may have answered for a moment
        if (performance.now() - begin < patience) continue;
        if (wanted !== null) {
            return replaceCore(playlist, wanted) && report("The last film was left: a disk or server does not answer");
        }
        if (film.opens) return openWithoutFolder(film.address);
        if (isTold) continue;
        isTold = true;
        ui.title("The film stands still: a disk or server does not answer");
        setFullscreen(false);  // which has no title bar
    }
    tell("keyup", "");  // a button's release may have been kept from it
    // Of two changes that cancelled each other out, mpv tells nothing.
    lasting.fullscreen = property("fullscreen", "flag") ?? lasting.fullscreen;
    if (!isTold) return;
    nameWindow();
    setFullscreen(lasting.fullscreen);
}

// mpv itself hangs while it looks for subtitles in a folder that does not answer.
function openWithoutFolder(address) {
    const inVain = address === folderless || !(position in playlist);
    folderless = address;
    if (!replaceCore(playlist, inVain ? placeAfter() : position)) return;
    report(inVain ? `${address} is not played: its disk or server does not answer`
                  : `${address} is opened without the subtitles beside it: its folder does not answer`);
}

// --- Quitting ---------------------------------------------------------------------------------------

// What each key does, as mpv has told last. At first its usual ones, since it may hang before it can tell.
let bindings = Object.entries({
    q: "quit", Q: "quit-watch-later", "Ctrl+w": "quit", "Ctrl+c": "quit",
    ">": "playlist-next", ENTER: "playlist-next", NEXT: "playlist-next", "<": "playlist-prev", PREV: "playlist-prev",
    f: "cycle fullscreen", ESC: "set fullscreen no",
}).map(([key, cmd]) => ({ key, cmd, priority: 0 }));

const readBindings = () => (bindings = JSON.parse(property("input-bindings")) ?? bindings);

// A binding may also be for several keys in a row, "g-q", and the longest one wins.
function bindingOf(key, keysBefore = []) {
    const typed = [...key].length === 1 ? "ANY_UNICODE" : key;  // a text that mpv asks for
    const keys = ["", ...keysBefore, key].join("-");
    return bindings.filter((binding) => keys.endsWith(`-${binding.key}`) || binding.key === typed)
        .sort((a, b) => b.key.length - a.key.length)
        .reduce((best, binding) => (binding.priority > best.priority ? binding : best), { cmd: "", priority: -1 });
}

let quits = false;  // what is opened from then on goes to another window

// The last keys, buttons and turns of the wheel, of which mpv counts up to four; and those since a key did something,
// which ends the row. A key whose command mpv rejects does nothing, but cannot be told from the others.
let lastKeys = [];
let row = [];
let heldKey = "";  // quits as soon as mpv has begun the film that is to go on: before, it would keep no place in it
let waitsForTracks = false;  // … or only once it has opened: before, it would keep the usual languages with the place

function noteKey(key, doesSomething = false) {
    lastKeys = [...lastKeys.slice(-2), key];
    row = doesSomething ? [] : [...row.slice(-2), key];
}

// One command, or several with ";" between them, each perhaps with prefixes.
const withoutTexts = (command) => command.replace(/"(\\.|[^"\\])*"|'[^']*'/g, "''");
const isQuit = (command) =>
    /(^|;)\s*((no-osd|osd-\S+|expand-properties|raw|repeatable|a?sync)\s+)*quit(\b|_)/.test(withoutTexts(command));

const keepsPlace = (command) => /watch[-_]later/.test(withoutTexts(command));
let leftAtQuit;  // how far the viewer had come when a key quit that keeps no place: one that does may follow

// For keys and buttons. Those that quit may close the window without mpv.
function press(key) {
    const { key: keys, cmd: command } = bindingOf(key, row);
    const mayDoElse = !isQuit(bindingOf(key, lastKeys).cmd);
    noteKey(key, !/^(ignore)?$/.test(command));
    if (hang && /playlist-next/.test(command) && placeAfter() in playlist) wanted = placeAfter();
    if (hang && /playlist-prev/.test(command) && placeBefore() in playlist) wanted = placeBefore();
    if (hang && full && /\bfullscreen\b/.test(command)) lasting.fullscreen = false;
    if (!isQuit(command) || mayDoElse) return tell("keydown", key);
    const isForLater = keepsPlace(command);
    const isLeaving = !film.hasEnded && property("playback-abort", "flag");
    // mpv is still closing the film, and would keep its place again, without a time.
    if (quits && isLeaving) {
        if (!isForLater || !(leftAtQuit > 0)) return;
        keepFormerPlace(leftAtQuit);
        return keepPlace();
    }
    quits = true;
    if (hang) ui.minimise();  // each question takes its time then
    noteEnd();
    leftAtQuit = isForLater || hasSeenAll() ? 0 : formerPlace() ?? property("time-pos", "double");
    keepFormerPlace();
    if (returnToSeenFilm(command)) {
        [heldKey, waitsForTracks] = [key, !haveLinks([seenFilm.address])];
        setTimeout(() => ui.close(), 1000);  // its disk may be silent by now
        return;
    }
    const closesAtOnce = hasSeenAll() && (hang || !withoutTexts(command).includes(";"));
    if (hasSeenAll() && !closesAtOnce) keepNoPlace(keys, command);
    // mpv leaves its film and says that it quits only when no disk keeps it waiting. But it goes on if it rejects the
    // command, or if its controller lay under the pointer.
    const goesOn = () => !closesAtOnce && !heldKey && property("playback-abort", "flag") === false;
    setTimeout(() => (goesOn() ? (quits = false) : ui.close()), hang || closesAtOnce ? 0 : patience);
    if (!hang && ((isForLater && isLeaving) || mayYetGoOn())) heldKey = key;
    // Held, a key would quit again, and a button only when it is let go: the window may have closed by then.
    if (!closesAtOnce && !heldKey) tell("keypress", key);
}

// Whether mpv is on its way to a film that has made room for another one: from a folder, a list or an archive it comes
// there only after a moment. What a new link leads to may take long, and so may a film that mpv has begun.
function mayYetGoOn() {
    const first = firstOf(openedByViewer);
    return (leftAt.has(first) || (leftAt.size > 0 && first !== "" && !haveLinks([first]))) &&
        property("idle-active", "flag") === false && !isToGoOn() &&
        !(isInList() && (film.address !== first || isVideo({ path: film.address })));
}

// mpv keeps a place only in the film that is open, so the one that the viewer means has to be opened again. What was
// opened in its place has one, too.
function returnToSeenFilm(command) {
    if (!keepsPlace(command)) return false;
    const { address } = seenFilm;
    const isLeft = film !== seenFilm || !isInList();
    if (isNextSeen() || !isLeft || !leftAt.has(address)) return false;
    if (hasSeenAll()) tell("set", "save-position-on-quit", "no");
    else keepPlace();
    // It is opened for its place alone: the viewer is to see and hear nothing of it.
    ui.place("video", null);
    tell("set", "ao", "null");
    load(address, "replace", [], leftAt.get(address));
    return true;
}

function quitByHeldKey() {
    if (!heldKey) return;
    noteEnd();
    keepFormerPlace();
    tell("keypress", heldKey);
    heldKey = "";
}

// To be called when the window has closed before the seen film has opened. If mpv still waits for a disk to leave the
// last one, another core begins it.
function quitInSeenFilm() {
    const address = openedByViewer;
    const place = leftAt.get(address);
    const hasBegun = () => property("path") === address;
    if (!hasBegun() && replaceCore([], 0)) load(address, "replace", [], place);
    const deadline = performance.now() + 1000;
    while (!hasBegun() && performance.now() < deadline);
    if (hasBegun()) keepFormerPlace(place);
    tell("keypress", heldKey);
}

// Has mpv do all else that these keys stand for.
function keepNoPlace(keys, command) {
    tell("set", "save-position-on-quit", "no");
    tell("define-section", "quit", `${keys} ${command.replace(/quit[-_]watch[-_]later/g, "quit")}`, "force");
    tell("enable-section", "quit");
}

// The order counts: what follows asks whether the film is at its end, and mpv has to know a former place before it
// keeps the present one.
function leaveFilmAtClose() {
    if (keepsPlace(bindingOf(heldKey).cmd) && leftAt.has(openedByViewer)) return quitInSeenFilm();
    noteEnd();
    keepFormerPlace();
    if (hasSeenAll()) return tell("set", "save-position-on-quit", "no");
    if (quits) return quitByHeldKey();  // mpv may have yet to come to the next one
    // For an update that nobody has asked for. It is installed at once, and the viewer may go on then.
    if (mpv.updateState().phase === "ready") keepPlace();
    // The window's own button is a key for mpv, which may be bound to keep the place. That it closes is settled.
    readBindings();
    if (!hang && returnToSeenFilm(bindingOf("CLOSE_WIN").cmd)) {
        // No event tells any more that the film has opened, and its disk may be silent by now.
        const deadline = performance.now() + 1000;
        while (!(property("time-pos", "double") > 0) && performance.now() < deadline);
    }
    tell("keypress", "CLOSE_WIN");
}

// --- Torrents ---------------------------------------------------------------------------------------

const torrents = native("torrents");
const torrentPrefs = { seeding: false, portForward: false, encryption: "on", proxy: "" };

const isTorrent = (source) => /^magnet:|\.torrent$|^https?:[^?#]*\.torrent[?#]/i.test(source);
// The films among what the player opens (src/system/file_types/file-types.json).
const videoTypes = ("mp4 m4v mkv mk3d webm avi divx mov wmv asf flv f4v ts m2ts mts m2t mpg mpeg m2v vob evo ogv ogm " +
    "3gp 3g2 rm rmvb mxf dv wtv y4m").split(" ");
const isVideo = ({ path }) => videoTypes.some((type) => path.toLowerCase().endsWith(`.${type}`));

const requests = new Map();  // by their ids, until the event "done"
let lastRequest = 0;

function askTorrents(command, ...values) {
    return new Promise((resolve, reject) => {
        requests.set(++lastRequest, { resolve, reject });
        torrents[command](lastRequest, ...values);
    });
}

function settleRequest({ id, ok, value, error }) {
    const { resolve, reject } = requests.get(id);
    requests.delete(id);
    if (ok) resolve(value);
    else reject(new Error(error));
}

function faultOfTorrent(error) {
    if (error === "resolve_timeout") return "nobody has answered for it";
    const folderFault = /cannot (create|use) \/.*/.exec(error);
    if (folderFault) return withoutCode(folderFault[0]);
    if (!/not a torrent file|error decoding torrent/.test(error))  // of a file, or a link, which may hold a passkey
        return causeOf(error).replace(/^GET \S+ returned/, "HTTP error");
    return error.includes("`pieces`") ? "it is a v2 torrent, and only v1 is known here" : "it is not a torrent file";
}

// The stream address of its largest video file. Null after a failure, which is reported.
async function openTorrent(source, isWanted, isAwaited) {
    let waiting = isAwaited;
    (function showSearch() {
        if (!waiting || !isWanted()) return;
        showWhileWaiting("Opening the torrent …");
        setTimeout(showSearch, progressPeriod);
    })();
    try {
        const { files } = await askTorrents("torrentAdd", source, torrentPrefs);
        const [largest] = files.filter(isVideo).sort((a, b) => b.size - a.size);
        if (!largest) throw new Error("there is no video file in it");
        return largest.url;
    } catch (error) {
        if (isWanted()) report(`The torrent is not played: ${faultOfTorrent(error.message)}`);
        return null;
    } finally {
        waiting = false;
    }
}

const playlistTorrents = new Set();  // their stream addresses
let playingTorrent = null;

function torrentFileAt(address) {
    const [, , , , hash, index] = address.split("/");
    return { hash, index: Number(index) };
}

// The playlist's torrents keep the session awake; others stop downloading.
function keepTorrents(playing) {
    const file = playlistTorrents.has(playing) ? torrentFileAt(playing) : null;
    if (lastRequest === 0) return;  // no torrent was ever opened
    playingTorrent = file;
    const kept = [...playlistTorrents].map((address) => torrentFileAt(address).hash);
    torrents.torrentKeep(kept, file?.hash ?? "", file?.index ?? 0);
    if (file) followDownload(file);
}

const viewerWaits = () => property("seeking", "flag") !== false || property("paused-for-cache", "flag");

function progressOf({ peers, down_bps: rate, file_done: done, file_size: size }) {
    const percent = Math.floor((100 * done) / size);
    return `${peers} ${peers === 1 ? "peer" : "peers"} · ${(rate / 1e6).toFixed(1)} MB/s · ${percent} %`;
}

let wait = null;  // the viewer's, for a part that has not arrived: { own, place, end }

// Opens the film anew, once, if the viewer has gone elsewhere and waits there: mpv may ask for the part behind the
// former place until it comes, perhaps for ever. It would forget subtitles that he has added, and may not keep places.
async function leaveMissingPart() {
    const place = property("time-pos", "double");
    if (place === null) return;
    if (!viewerWaits() || wait?.own !== film) wait = { own: film, place, end: Infinity };
    if (Math.abs(place - wait.place) > 1) wait = { own: film, place, end: performance.now() + patienceWithCore };
    // Those beside the film come back by themselves.
    const isAdded = ({ external, "external-filename": file }) =>
        external && !file.startsWith(film.address.replace(/[^./]*$/, ""));
    const tracks = JSON.parse(property("track-list")) ?? [];
    const losesNothing = property("resume-playback") === "yes" && !tracks.some(isAdded);
    if (performance.now() < wait.end || !losesNothing) return;
    const own = wait;
    own.end = Infinity;
    if (!playingTorrent && !(await hasArrived(film.address, place))) own.end = performance.now() + patienceWithCore;
    else if (own === wait && own.own === film && viewerWaits()) reopenAt(place);
}

const stopOf = ({ error }) => `The download has stopped: ${causeOf(error)}. Open it again to go on`;

// Until the file is complete or no longer plays. mpv takes the end of what has arrived for the film's end.
async function followDownload(file, isStopKnown = false) {
    const status = await askTorrents("torrentStatus", file.hash, file.index);
    if (file !== playingTorrent || status.file_done >= status.file_size) return;
    const hasStopped = Boolean(status.error);
    if (hasStopped && !isStopKnown) {
        report(stopOf(status));
    } else if (viewerWaits() || (hasStopped && property("eof-reached", "flag"))) {
        showWhileWaiting(hasStopped ? stopOf(status) : progressOf(status));
    }
    film.hasStopped = hasStopped;
    stayAtEnd(hasStopped);
    if (!hasStopped) leaveMissingPart();
    setTimeout(() => followDownload(file, hasStopped), progressPeriod);
}

// --- The window -------------------------------------------------------------------------------------

function fillWindow({ width, height }) {
    ui.place("video", { x: 0, y: 0, width, height });
}

let filmTitle = null;  // while there is a film; at "file-loaded" still the name of its file, not the title in it

// Other programs see the title. Where mpv knows none but the link, that may hold the password and token for its server:
// only the name of the file or server in it is shown.
function noteTitle(title) {
    const isOfLink = title !== null && haveLinks([film.address]) && title === (property("filename") ?? title);
    const bare = film.address.replace(/[?#].*/s, "").replace(/^[^/]*\/\/([^/]*@)?/, "");
    const name = bare.split("/").filter(Boolean).pop() ?? "";
    filmTitle = !isOfLink ? title : playlistTorrents.has(film.address) ? null : decoded(name);
    nameWindow();
}

const nameWindow = () => quits || ui.title(filmTitle ? `${filmTitle} – Quorvane 2` : "Quorvane 2");

let full = false;
let miniPlayerChanged = Promise.resolve();

// The picture glides after the window has entered fullscreen, and before it leaves.
async function changeFullscreen(on) {
    const ms = mpv.fsAnimMs();
    if (ms === 0) {
        mpv.fsDirect(on);
    } else if (on) {
        mpv.fsAnimEnter(ms);
    } else if (mpv.fsAnimExit(ms)) {
        await sleep(ms);
    }
    await ui.fullscreen(on);
    full = on;
}

// A wish that comes during a change is queued, and carried out by the loop that runs already.
async function setFullscreen(on) {
    await miniPlayerChanged;  // or the way out would lead to a size in between
    for (let step = mpv.fsRequest(on, full); step === "enter" || step === "exit"; step = mpv.fsNext(full)) {
        try {
            await changeFullscreen(step === "enter");
        } catch (error) {
            console.error(error.message);
            mpv.fsRequest(full, full);
            mpv.setProperty("fullscreen", full);
        }
    }
}

// The window manager has keys of its own for fullscreen.
function followFullscreen({ on }) {
    if (mpv.fsTarget() !== null || on === full) return;
    mpv.fsDirect(on);  // or the way out would glide to where the window stood before an earlier fullscreen
    full = lasting.fullscreen = on;
    mpv.setProperty("fullscreen", on);
}

const morphMs = 300;
let usualBounds = null;  // while the window is the mini player

async function setRole(mini) {
    ui.aspect(mini ? 16 / 9 : null);
    mpv.windowRole(mini ? "mini" : "");
    ui.onTop(mini || lasting.ontop === true);  // it has no title bar to find it by
    await ui.frame(!mini);
}

async function morphEnds() {
    while (mpv.miniMorphBusy()) await sleep(20);
}

async function toggleMiniPlayer() {
    while (mpv.fsTarget() !== null) await sleep(20);
    if (full) return;
    const isMaximised = mpv.windowBorder() === null;
    const boundsBefore = ui.bounds();  // maximised in one direction alone, it shrinks only some time later
    await ui.maximise(false);  // no morph begins there
    if (usualBounds) {
        const { x, y, width, height, scale, maximised } = usualBounds;
        const inNewScale = [x, y, width, height].map((length) => (length * scale) / ui.size().scale);
        await setRole(false);
        if (!mpv.miniMorph(...inNewScale, false, 0, morphMs, true)) return await setRole(true);
        usualBounds = null;
        await morphEnds();
        if (maximised) await ui.maximise(true);  // else it is as the viewer has it by now
    } else {
        const bounds = isMaximised ? ui.bounds() : boundsBefore;
        const { scale } = ui.size();
        await setRole(true);
        if (!mpv.miniMorph(0, 0, 480, 270, true, 16, morphMs, false)) return await setRole(false);
        usualBounds = { ...bounds, scale, maximised: isMaximised };
        await morphEnds();
    }
}

// mpv's controller lies along the window's lower edge, unless the viewer has it lie elsewhere, or has none.
const movesController = /(^|,)osc-(layout|barmargin|scale|vidscale|visibility=never)/;
const isControllerUsual = () => property("osc", "flag") && !movesController.test(property("script-opts") ?? "");
const controllerUnit = (width, height) => Math.min(height / 720, width / 854);
function controllerTop() {
    const { width, height } = ui.size();
    return height - 56 * controllerUnit(width, height);
}

const dragDistance = 4;  // pixels; a click may shake by less
let grip = null;  // where the picture is held

// What scripts bind to the button in places of their own, such as a slider; mpv does not tell where these lie. Sections
// "input_…" hold for the whole window.
const isOfSlider = ({ key, owner, section, is_weak: isWeak, priority }) =>
    key === "MBTN_LEFT" && priority >= 0 && !isWeak && owner && owner !== "osc" && !section.startsWith("input_");
// As in scripts that are made from mpv's controller.
const isOfController = ({ section }) => section === "input" || section === "window-controls";

// Wherever the controller lies, it leaves the middle free.
function isPictureAt(y) {
    const { height } = ui.size();
    const sliders = readBindings().filter(isOfSlider);
    const isAtEdge = sliders.length === 0 && (isControllerUsual() || !property("osc", "flag"));
    const isFree = isAtEdge || (y > 0.15 * height && y < 0.6 * height);
    return isFree && y < controllerTop() && sliders.every(isOfController);
}

// As in mpv's own window, the picture is a handle to move it by. The mini player has no other.
function dragWindow({ type, button, x, y }) {
    const isHandle = () => usualBounds || (isPictureAt(y) && property("window-dragging", "flag") !== false);
    if (type === "press") grip = button === "left" && !full && isHandle() ? { x, y } : null;
    if (type === "release" || type === "leave") grip = null;
    if (!grip || Math.hypot(x - grip.x, y - grip.y) < dragDistance) return;
    grip = null;
    ui.drag();
    tell("keyup", "");  // the desktop keeps the button's release to itself
}

let arrowMs = 1000;  // for which it is seen after a move; NaN: for ever
let arrowRest = 0;  // a timer
let lastTouch = {};  // the pointer's last event

// As in mpv's own window the arrow goes with the controller. It stays on that, and where nothing plays.
function followArrow(touch = lastTouch) {
    lastTouch = touch;
    clearTimeout(arrowRest);
    if (arrowMs >= 0 && !(touch.y >= controllerTop())) arrowRest = setTimeout(hideArrow, arrowMs);
}

function hideArrow() {
    if (film.hasEnded || hang || standsAtEnd()) return;
    if (full || !property("cursor-autohide-fs-only", "flag")) ui.pointer(false);
}

// --- Previews ---------------------------------------------------------------------------------------

const previewLength = () => (ui.size().width < 640 ? 160 : 320);  // or it would cover the mini player
const previewWidth = () =>
    Math.round(Math.min(previewLength() * Math.min(1, filmAspect()), (hover.bottom - previewMargin) * filmAspect()));
const previewMargin = 8;  // of glass around it
const previewBudgetMs = 200;
const previewRestMs = 300;

let hover = null;  // { time, x, bottom } while the pointer is on the seek bar
let lastPreview = 0;
let previewInFlight = null;  // the hover that was asked for
let previewShown = false;

// Where mpv's controller has its seek bar.
function hoverAt({ x, y }) {
    const { width, height } = ui.size();
    const unit = controllerUnit(width, height);
    const left = 236 * unit;
    const right = width - 408 * unit;
    if (y < height - 30 * unit || y > height || x < left || x > right) return null;
    const duration = property("duration", "double");
    if (!duration || !property("video-params/w") || !isControllerUsual()) return null;
    // There are no previews of live channels, and some servers end the viewer's connection for a second one.
    if (property("seekable", "flag") === false || property("partially-seekable", "flag")) return null;
    return { time: (duration * (x - left)) / (right - left), x, bottom: controllerTop() - 2 * previewMargin };
}

// Width by height, as it is shown. With a graphics card a film is turned only after these parameters.
function filmAspect() {
    const aspect = property("video-out-params/aspect", "double") || 16 / 9;
    return property("video-out-params/rotate", "int64") % 180 === 90 ? 1 / aspect : aspect;
}

function placePreview() {
    const width = previewWidth();
    const height = Math.round(width / filmAspect());
    const maxX = ui.size().width - width - previewMargin;
    const x = Math.round(Math.max(previewMargin, Math.min(hover.x - width / 2, maxX)));
    const y = Math.round(hover.bottom - height);
    const grown = (by) => ({
        x: x - by, y: y - by, width: width + 2 * by, height: height + 2 * by, radii: Array(4).fill(8 + by),
    });
    previewShown = true;
    ui.place("qvui-video-picture", grown(previewMargin));
    ui.place("preview", grown(0));
    const { height: bottom, scale } = ui.size();  // the window may have shrunk since the pointer came
    mpv.glassStrip(Math.max(0, Math.ceil((bottom - y + previewMargin) / scale)));  // a film may be high
}

function hidePreview() {
    if (!previewShown) return;
    previewShown = false;
    ui.place("preview", null);
    ui.place("qvui-video-picture", null);
}

// One at a time: a request that comes while the preview's core opens would be refused.
function askForPreview(always = false) {
    const path = property("path");
    if (previewInFlight || !path) return;
    previewInFlight = hover;
    mpv.previewAsked(++lastPreview, true);
    mpv.previewFrame(lastPreview, path, path, hover.time, previewWidth(), always, previewBudgetMs);
}

// It appears with its first frame, so that a film without previews shows no empty glass.
function onPreview({ ok, error }) {
    const asked = previewInFlight;
    previewInFlight = null;
    if (!ok || !hover) hidePreview();
    else placePreview();
    if (!hover) return;
    if (!ok && error.startsWith("auto:")) askAtRest(hover);
    else if (hover.time !== asked.time) askForPreview();
}

// Previews of such films once made playback stutter, if only because the machine was busy. Rare ones do not.
async function askAtRest(place) {
    await sleep(previewRestMs);
    if (hover === place) askForPreview(true);
}

function followPointer(event) {
    hover = event.type === "leave" || hang ? null : hoverAt(event);
    if (!hover) return hidePreview();
    if (previewShown) placePreview();
    askForPreview();
}

// --- Other windows ----------------------------------------------------------------------------------

const openWindow = (paths) => mpv.openWindow(paths).then(() => "", (error) => error.message);

// The first player opens the windows that the others ask for.
function answerOthers() {
    for (const { id, paths } of mpv.takeWindowRequests()) {
        openWindow(paths).then((fault) => mpv.answerWindowRequest(id, fault));
    }
}

// --- Keys, pointer and wheel ------------------------------------------------------------------------

// What mpv calls the keys whose names differ.
const keyNames = {
    " ": "SPACE", "\u00a0": "SPACE", "#": "SHARP", Enter: "ENTER", Escape: "ESC", Tab: "TAB", Backspace: "BS",
    Delete: "DEL", Insert: "INS", Home: "HOME", End: "END", PageUp: "PGUP", PageDown: "PGDWN",
    ArrowLeft: "LEFT", ArrowRight: "RIGHT", ArrowUp: "UP", ArrowDown: "DOWN",
    AudioVolumeUp: "VOLUME_UP", AudioVolumeDown: "VOLUME_DOWN", AudioVolumeMute: "MUTE",
    MediaPlayPause: "PLAYPAUSE", MediaStop: "STOP", MediaTrackNext: "NEXT", MediaTrackPrevious: "PREV",
    MediaPause: "PAUSE", Pause: "PAUSE", MediaFastForward: "FORWARD", MediaRewind: "REWIND",
    ContextMenu: "MENU", PrintScreen: "PRINT",
};
// Those of the keypad, with and without Num Lock.
const keypadNames = {
    Enter: "KP_ENTER", ".": "KP_DEC", ",": "KP_DEC", Delete: "KP_DEL", Insert: "KP_INS", End: "KP1", ArrowDown: "KP2",
    PageDown: "KP3", ArrowLeft: "KP4", Clear: "KP5", ArrowRight: "KP6", Home: "KP7", ArrowUp: "KP8", PageUp: "KP9",
};
const buttonNames = { left: "LEFT", middle: "MID", right: "RIGHT", back: "BACK", forward: "FORWARD" };

// The order is mpv's own.
function withModifiers(name, { shift, control, alt, super: meta }) {
    const typesText = [...name].length === 1;  // a letter says by itself whether it is a capital
    return (shift && !typesText ? "Shift+" : "") + (control ? "Ctrl+" : "") + (alt ? "Alt+" : "") +
           (meta ? "Meta+" : "") + name;
}

// Null where nothing is bound to that very key: then it is like the one that types the same.
function keypadName(event) {
    const name = keypadNames[event.key] ?? `KP${event.key}`;
    const isBound = ({ key, priority }) => priority >= 0 && key.split("-").includes(withModifiers(name, event));
    return event.keypad && bindings.some(isBound) ? name : null;
}

function handOnKey(event) {
    if (event.repeated) return;  // mpv repeats keys by itself
    if (!event.pressed) {
        // All keys: a modifier may have gone first, and then this one has another name.
        if (!/^(Shift|Control|Alt|AltGraph|Meta|\w+Lock)$/.test(event.key)) tell("keyup", "");
        return;
    }
    readBindings();
    // Where mpv asks for a text, or knows the letter of another script itself, it gets that and no shortcut. But not
    // a mark that merely lies in a letter's place, as "/" does on the key Q in Hebrew.
    const typed = event.text && event.text !== event.key ? bindingOf(event.text) : { cmd: "" };
    const isMark = /^[!-~]$/.test(event.text) && typed.key !== "ANY_UNICODE";
    const key = typed.cmd && !isMark ? event.text : event.key;
    const name = keypadName(event) ?? keyNames[key] ?? (/^F\d+$/.test(key) || [...key].length === 1 ? key : null);
    if (name === null) return;
    // The viewer may use them for something else. With Caps Lock they are capitals.
    const ownKey = event.control && !bindingOf(withModifiers(name, event)).cmd ? name.toLowerCase() : "";
    if (ownKey === "n") {
        openWindow([]).then((fault) => fault && report(`No other window opens: ${causeOf(fault)}`));
    } else if (ownKey === "m") {
        miniPlayerChanged = miniPlayerChanged.then(toggleMiniPlayer).catch((error) => console.error(error.message));
    } else {
        const key = withModifiers(name, event);
        // That script would take each start its time. mpv hands it the key once it runs.
        if (bindingOf(key, row).cmd.includes("script-binding stats/")) tell("set", "load-stats-overlay", "yes");
        press(key);
    }
}

function handOnPointer(event) {
    if (hang) return;  // or the keys would wait for many of these
    if (event.type === "leave") return tell("keypress", "MOUSE_LEAVE");
    tell("mouse", event.x, event.y);
    if (event.type === "move") return;
    const name = withModifiers(`MBTN_${buttonNames[event.button]}`, event);
    if (event.type === "release") return tell("keyup", name);
    readBindings();
    // While mpv's controller shows, its buttons seem bound in the whole picture.
    if (isPictureAt(event.y)) bindings = bindings.filter((binding) => !isOfController(binding));
    press(name);
}

function handOnWheel(event) {
    if (hang) return;
    const direction = event.down > 0 ? "DOWN" : event.down < 0 ? "UP" : event.right > 0 ? "RIGHT" : "LEFT";
    const name = withModifiers(`WHEEL_${direction}`, event);
    noteKey(name);
    tell("keypress", name);
}

// --- What mpv tells ---------------------------------------------------------------------------------

// Whether a file has gone, and not its disk: what lies beside it is still there.
async function isDeleted(path) {
    const beside = playlist.filter((source) => source.startsWith(path.replace(/[^/]*$/, "")));
    return await isGone(path) && (await mpv.pathsExist(beside)).includes(true);
}

// To be called when the next one cannot be opened, either. If the file is still there, the jump led past its end.
async function keepPlaceOfSkipped(own) {
    if (!(await isLost(own.address)) || await isDeleted(own.address) || skipped !== own) return;
    leftAt.set(own.address, own.place);
    [seenFilm, brokenOff] = [own, own.address];
}

function endFilm({ reason, ...payload }) {
    if (reason === "error") {
        reportFault(payload);
        if (skipped) keepPlaceOfSkipped(skipped);
    }
    if (reason === "redirect") {
        if (payload.segment) leaveOutPieces(payload);
        if (payload.playlist_insert_num_entries === 0) report(`There is nothing to play in ${film.address}`);
        leaveOutWhatIsBesideFilms();
    }
    if (reason === "eof") {
        leftAt.delete(film.address);
        if (film.breaksOff) reportBreak(film.address);
        // Not by startOf: mpv may have gone on to the next one, which has a place of its own.
        const hasPlayed = film.place - ((film.returnedTo ?? film.start) || 0) > 5;
        if (film.breaksOff && film.place > 20 && hasPlayed) {
            leftAt.set(film.address, film.place);
            brokenOff = film.address;
            // Who quits in the next one's first 20 s may want the rest of this one. Both keep their places then.
            const hasNext = playlist.length > 1;  // else the list comes round to this one
            if (!mayBeWhole() && hasNext) [seenFilm, unseenUntil] = [film, performance.now() + 20000];
        }
        // Of a film that may be whole nothing lies behind the place to which the viewer has gone back. It may end there
        // before anybody has looked ahead.
        if (film.breaksOff === endsEarly) endedEarly.add(film.address);
        const isBehindJump = performance.now() - lastJump < 1000 && !haveLinks([film.address]);
        skipped = isBehindJump && film.place > 20 ? film : undefined;
        const isOver = film.returnedTo && !hasPlayed && endedEarly.has(film.address);
        // On a busy machine this one may have ended, too, before mpv heard that it is to go back to the one before.
        const mayReopen = ![film.address, playlist[property("playlist-pos", "int64")]].includes(reopenedFilm);
        if (isOver || (isAnother() && mayReopen)) reopenFromBeginning();
    }
    if (reason === "stop" && film.place > 20 && !haveLinks([film.address])) skipped = film;
    if (reason !== "redirect" && isInList()) nextSubtitles = [];  // those for this film
    [film.end, film.opens, film.hasEnded] = [reason, false, true];
    nameWindow();  // mpv can show texts again
    followPointer({ type: "leave" });
}

const onProperty = {
    "eof-reached"(isReached) {
        isAtEnd = isReached;
        if (isAtEnd) reportFalseEnd();
        if (isAtEnd) ui.pointer(true);
        else followArrow();  // a film begins, or is taken up again
    },
    "cursor-autohide": (value) => (arrowMs = value === "always" ? 0 : Number(value)),
    "fullscreen": setFullscreen,
    "media-title": noteTitle,
    "ontop": (on) => ui.onTop(on),
    "playlist-pos": () => leaveSilentFilm(),
    // Another film has taken its place: the viewer's (see `load`), or a script's, which may need time to leave one.
    "playlist-playing-pos": (place) => place < 0 && leaveSilentFilm(position < 0 ? patience : patienceWithCore),
    "seeking"(isSeeking) {
        followStall();
        const isReached = !hang && standsAtEnd();
        if (!isSeeking && isReached !== isAtEnd) onProperty["eof-reached"](isReached);
    },
    "paused-for-cache"() {
        followStall();
        lookAhead();
    },
    "pause"(isPaused) {
        isHeld = isPaused && !property("eof-reached", "flag");
        if (isPaused) return;
        lookAhead();  // what was read ahead may be over soon
        if (lacksOutput()) searchOutput();
    },
    "time-pos"(second) {
        followTime();
        notePlace(second);
        lookAhead();
        followTracks();
    },
    "demuxer-cache-duration"(secondsLeft) {
        stayAtBreak(secondsLeft);
        followTracks();
    },
};

const onEvent = {
    "start-file": beginFilm,
    "load-delayed": ({ error }) => (film.delay = error),
    "place-behind-end": ({ place }) => (film.startBehindEnd = place),
    "file-loaded"() {
        skipped = undefined;
        if (isInList()) {
            nextSubtitles.splice(0).forEach(addSubtitles);
            returnToPlace();
        }
        film.size = property("file-size", "int64");
        film.source = property("stream-open-filename") ?? film.address;
        film.start = Number(property("start"));
        playOneQuality();
        if (film.restartedFrom) playFromBeginning();
        if (film.jump && film.address === renewedFilm) tell("seek", film.jump.place, "absolute+exact");
        [film.opens, film.hasEnded] = [false, false];
        if (isInList()) quitByHeldKey();  // it is another film
        nameWindow();  // mpv can show texts again
    },
    "seek"() {
        ++jumps;
        lastJump = performance.now();
        film.pictured &&= Infinity;  // until the next one is seen
        noteJump();
    },
    "playback-restart"() {
        film.beganAtEnd ??= isFilm() && property("dwidth") === null;
        followOutput();
        if (mayEndUnheard()) stayAtEnd(true);
    },
    "audio-reconfig": followOutput,
    "end-file": endFilm,
    "idle"() {
        followIdleness();
        ui.pointer(true);
    },
    "server-refuses": followRefusal,
    "render-failed": ({ error }) => console.error(error),
    "not-kept": reportLoss,
    "property-change"({ name, data }) {
        if (name in lasting) lasting[name] = data;
        onProperty[name]?.(data);
    },
    "shutdown"() {
        quits = true;  // by a key of the viewer's
        ui.close();
    },
};

// --- Start ------------------------------------------------------------------------------------------

const sources = mpv.takePendingFiles();
if (start([...viewerOptions(), ...(haveLinks(sources) ? [speaksAtOnce] : [])])) {
    mpv.on("event", (payload) => onEvent[payload.event]?.(payload));
    torrents.on("done", settleRequest);
    mpv.on("open", openLater);
    mpv.on("window", answerOthers);
    answerOthers();  // what they asked before
    ui.on("resize", fillWindow);
    ui.on("resize", () => followPointer({ type: "leave" }));  // the seek bar has moved away from the pointer
    ui.on("fullscreen", followFullscreen);
    ui.on("key", handOnKey);
    ui.on("pointer", handOnPointer);
    ui.on("pointer", followPointer);
    ui.on("pointer", dragWindow);
    ui.on("pointer", followArrow);
    mpv.on("preview", onPreview);
    ui.on("wheel", handOnWheel);
    ui.on("drop", openDropped);
    ui.on("close", leaveFilmAtClose);
    fillWindow(ui.size());
    if (mpv.takeFullscreenRequest()) mpv.setProperty("fullscreen", true);
    if (property("fullscreen", "flag")) mpv.setProperty(...speaksAtOnce);  // there is no title bar
    open(withoutPlugins(sources));
} else {
    ui.on("key", ({ key }) => /^q$/i.test(key) && ui.close());  // there is no mpv to quit
}
