# Writes a plug-in's information dictionary. The host opens the library only when it has this digest.
file(SHA256 ${bundle}/${name}.so digest)
file(WRITE ${bundle}/Info.plist "<?xml version=\"1.0\" encoding=\"UTF-8\"?>
<plist version=\"1.0\">
<dict>
    <key>CFBundleExecutable</key>
    <string>${name}.so</string>
    <key>CFBundleIdentifier</key>
    <string>com.nemba.velaCast.${name}</string>
    <key>CFBundleName</key>
    <string>${name}</string>
    <key>CFBundleVersion</key>
    <string>${version}</string>
    <key>QCPlugInClasses</key>
    <array>
        <string>${class}</string>
    </array>
    <key>VelaExecutableDigest</key>
    <string>${digest}</string>
</dict>
</plist>
")
