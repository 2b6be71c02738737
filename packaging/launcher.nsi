; Tovira.exe, which the user starts: no window of its own, and no files that a full disk could refuse.
; For an app that can't open a window it says what TOVIRA_MESSAGE holds.
!include "common.nsh"
SetCompressor zlib
SetCompress off
SilentInstall silent
CRCCheck off
Caption "Tovira"

LangString notStarted ${LANG_SIMPCHINESE} "Tovira的文件不完整，请重新安装。"
LangString notStarted ${LANG_TRADCHINESE} "Tovira的檔案不完整，請重新安裝。"
LangString notStarted ${LANG_ENGLISH} "Some of Tovira's files are missing. Please install it again."

; An update takes each piece away before it puts the new one there. A power cut between the two leaves a gap.
!macro CloseGap PIECE
  IfFileExists "$EXEDIR\${PIECE}" +2
  Rename "$EXEDIR\update\new\${PIECE}" "$EXEDIR\${PIECE}"
!macroend

Section
  ReadEnvStr $0 "TOVIRA_MESSAGE"
  StrCmp $0 "" +3
  MessageBox MB_ICONSTOP "$0"
  Quit
  !insertmacro CloseGap "runtime.exe"
  !insertmacro CloseGap "app"
  StrCpy $R9 $EXEDIR
  IfFileExists "$EXEDIR\app\main\start.js" 0 +4
  ClearErrors
  Exec '${START_APP}'
  IfErrors 0 +2
  MessageBox MB_ICONSTOP "$(notStarted)"
SectionEnd
