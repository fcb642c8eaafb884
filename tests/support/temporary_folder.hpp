#pragma once

#include <boost/filesystem/operations.hpp>
#include <boost/filesystem/path.hpp>

#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

namespace orvan::testing
{

/// A new, empty folder that is removed with everything in it.
class TemporaryFolder
{
public:
    TemporaryFolder()
        : path_(boost::filesystem::temp_directory_path() /
                boost::filesystem::unique_path("kelvor-test-%%%%%%%%%%%%%%%%"))
    {
        boost::filesystem::create_directory(path_);
    }

    TemporaryFolder(const TemporaryFolder&) = delete;

    ~TemporaryFolder()
    {
        boost::system::error_code ignored;
        boost::filesystem::remove_all(path_, ignored);
    }

    const boost::filesystem::path& Path() const { return path_; }

    /// The path of a file in the folder.
    boost::filesystem::path operator/(std::string_view name) const { return path_ / std::string(name); }

    /// Makes a file and returns its path.
    boost::filesystem::path Write(std::string_view name, std::string_view content) const
    {
        boost::filesystem::path path = *this / name;
        std::ofstream(path.c_str(), std::ios::binary).write(content.data(), content.size());
        return path;
    }

    std::string Read(std::string_view name) const
    {
        std::ifstream file((*this / name).c_str(), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

private:
    const boost::filesystem::path path_;
};

} // namespace orvan::testing
