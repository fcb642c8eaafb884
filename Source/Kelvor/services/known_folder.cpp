/*
 * Finds a user's folder from a GUID by way of the desktop's XDG settings. `FindKnownFolder` looks
 * the identifier up in a table, and `FindFolder` reads the path from `user-dirs.dirs` or falls
 * back to an English name below the home folder. An unknown identifier or a missing `HOME` gives
 * no result, and whether the folder exists isn't checked.
 */
#include "Source/Kelvor/services/known_folder.hpp"

#include <boost/algorithm/string/predicate.hpp>

#include <cstdlib>
#include <fstream>
#include <locale>
#include <string>

namespace orvan::kelvor
{

namespace
{

struct KnownFolder
{
    std::string_view id;
    const char* key;  // in the desktop's settings; none for the home folder
    const char* name; // without a setting
};

constexpr KnownFolder kKnownFolders[] = {
    {"5E6C858F-0E22-4760-9AFE-EA3317B67173", "", ""},
    {"B4BFCC3A-DB2C-424C-B029-7FE99A87C641", "XDG_DESKTOP_DIR", "Desktop"},
    {"FDD39AD0-238F-46AF-ADB4-6C85480369C7", "XDG_DOCUMENTS_DIR", "Documents"},
    {"374DE290-123F-4565-9164-39C4925E467B", "XDG_DOWNLOAD_DIR", "Downloads"},
    {"4BD8D571-6D19-48D3-BE97-422220080E43", "XDG_MUSIC_DIR", "Music"},
    {"33E28130-4E1E-4676-835A-98395C3BC3BB", "XDG_PICTURES_DIR", "Pictures"},
    {"DFDF76A2-C82A-4D63-906A-5644AC457385", "XDG_PUBLICSHARE_DIR", "Public"},
    {"A63293E8-664E-48DB-A079-DF759E0509F7", "XDG_TEMPLATES_DIR", "Templates"},
    {"18989B1D-99B5-455B-841C-AB7C74E4DDFC", "XDG_VIDEOS_DIR", "Videos"},
};

/// The desktop keeps its folders in lines such as `XDG_MUSIC_DIR="$HOME/Musik"`.
boost::filesystem::path FindFolder(const KnownFolder& folder, const std::string& home)
{
    const char* const settings = std::getenv("XDG_CONFIG_HOME");
    // A settings file that can't be opened yields no lines, which leads to the fallback.
    std::ifstream file((settings && *settings ? settings : home + "/.config") + "/user-dirs.dirs");
    const std::string start = std::string(folder.key) + "=\"";
    for (std::string line; std::getline(file, line);)
    {
        // The last test is for a line that ends right after the opening quote. That quote would
        // pass as the closing one too, and the length computed below would wrap around.
        if (!line.starts_with(start) || !line.ends_with('"') || line.size() == start.size())
            continue;
        const std::string path = line.substr(start.size(), line.size() - start.size() - 1);
        constexpr std::string_view kHome = "$HOME";
        // `$HOME` is replaced only at the start: with `/home/u`, `$HOME/Musik` becomes
        // `/home/u/Musik`.
        return path.starts_with(kHome) ? home + path.substr(kHome.size()) : path;
    }
    return boost::filesystem::path(home) / folder.name;
}

} // namespace

std::optional<boost::filesystem::path> FindKnownFolder(std::string_view id)
{
    // Braces are removed only as a pair.
    if (id.starts_with('{') && id.ends_with('}'))
        id = id.substr(1, id.size() - 2);
    const char* const home = std::getenv("HOME");
    for (const KnownFolder& folder : kKnownFolders)
    {
        // The classic locale keeps the comparison of letters independent of the user's language.
        if (home && boost::algorithm::iequals(folder.id, id, std::locale::classic()))
            return *folder.key ? FindFolder(folder, home) : home;
    }
    return std::nullopt;
}

} // namespace orvan::kelvor
