// What /proc knows of a running process. What needs the process throws when it has ended.
#pragma once

#include <sys/xattr.h>
#include <time.h>

#include <array>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace qv::test {

class ProcessStatus {
public:
    explicit ProcessStatus(std::uint32_t id) : id_(id), folder_("/proc/" + std::to_string(id)) {}

    // Of all its threads so far.
    std::chrono::duration<double, std::milli> processor_time() const {
        clockid_t clock{};
        timespec time{};
        if (clock_getcpuclockid(static_cast<pid_t>(id_), &clock) != 0 || clock_gettime(clock, &time) != 0)
            throw std::runtime_error("the process has ended");
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    }

    // Pages that it shares with other processes count in part (PSS).
    double megabytes() const { return megabytes_in("smaps_rollup", "Pss:"); }
    // Shared pages count in full (the peak of RSS).
    double peak_megabytes() const { return megabytes_in("status", "VmHWM:"); }

    std::vector<std::string> thread_names() const {
        std::vector<std::string> names;
        for (const auto& task : std::filesystem::directory_iterator(folder_ / "task")) {
            std::ifstream file(task.path() / "comm");
            if (std::string name; std::getline(file, name)) names.push_back(name);
        }
        return names;
    }

    // Whether a thread runs, waits for a processor or a disk, or is stopped. False when the process has
    // ended.
    bool is_busy() const {
        std::error_code ended;
        for (std::filesystem::directory_iterator task(folder_ / "task", ended), end; task != end;
             task.increment(ended)) {
            std::ifstream file(task->path() / "stat");  // "ID (NAME) STATE …"
            std::string line;
            if (!std::getline(file, line)) continue;
            const std::string state = line.substr(line.rfind(')') + 2, 1);
            if (state != "S" && state != "Z") return true;
        }
        return false;
    }

    // TCP and UDP, in any state. The kernel names a socket's protocol in an extended attribute.
    int network_sockets() const {
        int count = 0;
        for (const auto& descriptor : std::filesystem::directory_iterator(folder_ / "fd")) {
            std::array<char, 32> name{};
            getxattr(descriptor.path().c_str(), "system.sockprotoname", name.data(), name.size() - 1);
            const std::string_view protocol = name.data();
            if (protocol.starts_with("TCP") || protocol.starts_with("UDP")) ++count;
        }
        return count;
    }

    bool has_loaded(const std::string& library) const { return text_of("maps").contains("/" + library); }

private:
    std::string text_of(const char* name) const {
        std::ifstream file(folder_ / name);
        if (!file) throw std::runtime_error("the process has ended");
        return {std::istreambuf_iterator<char>(file), {}};
    }

    double megabytes_in(const char* file, std::string_view key) const {
        const std::string text = text_of(file);
        const std::size_t at = text.find(key);
        if (at == std::string::npos) throw std::runtime_error("the process has ended");
        return std::stod(text.substr(at + key.size())) / 1024;
    }

    std::uint32_t id_;
    std::filesystem::path folder_;
};

}  // namespace qv::test
