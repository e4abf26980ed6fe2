#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

// Times candidates in turn, so that a noisy machine disturbs all alike, and compares their medians.
class Ratios {
public:
    // Answers the candidate's number. What `cleanUp` does after each run is not measured.
    int add(
        const std::string& name, std::function<void()> run, std::function<void()> cleanUp = [] {}) {
        candidates_.push_back({name, std::move(run), std::move(cleanUp), {}});
        return int(candidates_.size()) - 1;
    }
    void run(int rounds) {
        for (int i = -3; i < rounds; ++i) { // the first ones warm up
            for (auto& candidate : candidates_) {
                auto start = std::chrono::steady_clock::now();
                candidate.run();
                std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
                if (i >= 0) candidate.times.push_back(time.count());
                candidate.cleanUp();
            }
        }
        for (size_t i = 0; i < candidates_.size(); ++i) {
            std::printf("%-48s %8.3f ms\n", candidates_[i].name.c_str(), median(int(i)));
        }
    }
    double median(int candidate) const {
        auto times = candidates_[candidate].times;
        std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
        return times[times.size() / 2];
    }
    // Prints how many times `a` takes as long as `b`, and whether that is at most `limit`.
    bool atMost(int a, int b, double limit) const {
        double ratio = median(a) / median(b);
        std::printf("%s / %s = %.2f, at most %.2f: %s\n", candidates_[a].name.c_str(), candidates_[b].name.c_str(),
                    ratio, limit, ratio <= limit ? "holds" : "MISSED");
        return ratio <= limit;
    }

private:
    struct Candidate {
        std::string name;
        std::function<void()> run, cleanUp;
        std::vector<double> times;
    };
    std::vector<Candidate> candidates_;
};
