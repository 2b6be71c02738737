; Tovira.exe, which the user starts: no window of its own, and no files that a full disk could refuse.
!include "common.nsh"
SetCompress off
SilentInstall silent
CRCCheck off

LangString notStarted ${LANG_SIMPCHINESE} "Tovira的文件不完整，请重新安装。"
LangString notStarted ${LANG_TRADCHINESE} "Tovira的檔案不完整，請重新安裝。"
LangString notStarted ${LANG_ENGLISH} "Some of Tovira's files are missing. Please install it again."

Section
  StrCpy $R9 $EXEDIR
  ClearErrors
  Exec '${START_APP}'
  IfErrors 0 +2
  MessageBox MB_ICONSTOP "$(notStarted)"
SectionEnd
