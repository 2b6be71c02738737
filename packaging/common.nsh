; What all Windows programs of this folder share. scripts/package-windows.mjs makes them.
Target amd64-unicode
ManifestDPIAware true
RequestExecutionLevel user
SetCompressor /SOLID lzma
Name "Tovira"
BrandingText "Tovira"
Icon "${STAGE}\app\resources\app-icon.ico"
OutFile "${OUT}"

; Windows' own language decides; the first serves for all others.
LoadLanguageFile "${NSISDIR}\Contrib\Language files\SimpChinese.nlf"
LoadLanguageFile "${NSISDIR}\Contrib\Language files\TradChinese.nlf"
LoadLanguageFile "${NSISDIR}\Contrib\Language files\English.nlf"

; Only Windows knows where the user has moved these folders. The dot keeps "D:\" from escaping the quote.
!define START_APP '"$R9\runtime.exe" --use-system-ca "$R9\app\main\start.js" "--documents=$DOCUMENTS\." "--desktop=$DESKTOP\."'
