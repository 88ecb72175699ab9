// A plugin's film as the player reads it for itself: in byte ranges (RFC 9110, 14), each through the gate.
#pragma once

#include <memory>

#include "src/media/intro/fingerprint_source.h"
#include "src/plugins/film.h"
#include "src/plugins/gate/gate.h"
#include "src/plugins/remote_film.h"

namespace qv::plugins {

// One part, asked for with the film's headers. Past the film's end it has no bytes.
net::Task<Result<FilmPart>> read_remote_film(std::shared_ptr<Gate> gate, Film film, PartRequest request);

// The film's bytes for FFmpeg. What the container names besides is read the same way, and only from http and
// https addresses. Why a read failed is kept in the film's state.
std::unique_ptr<media::InputStream> open_remote_stream(RemoteFilmReader reader, std::string address);

// The film's sound, for finding intros and credits: 512 MiB and two minutes at most, one film at a time.
media::FingerprintSource plugin_film_source(std::shared_ptr<Gate> gate, Film film);

}  // namespace qv::plugins
