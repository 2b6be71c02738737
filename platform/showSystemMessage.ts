import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { succeeds } from '../shared/succeeds.ts';

type Command = [program: string, ...args: string[]];

const windowsScript = `Add-Type -AssemblyName System.Windows.Forms
[System.Windows.Forms.MessageBox]::Show($env:TOVIRA_MESSAGE, $env:TOVIRA_TITLE, 'OK', 'Error')`;
const macScript = `on run {title, message}
  display dialog message with title title buttons {"OK"} default button 1 with icon stop
end run`;

/** The programs of the system that show a message; the first one that is there will do. */
function listCommands(title: string, message: string): Command[] {
  if (process.platform === 'win32') {
    const launcher = join(dirname(process.execPath), 'Tovira.exe');
    return [[launcher], ['powershell.exe', '-NoProfile', '-Command', windowsScript]]; // the second for the app's sources
  }
  if (process.platform === 'darwin') return [['osascript', '-e', macScript, title, message]];
  return [
    ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${message}`],
    ['kdialog', '--title', title, '--error', message],
    ['xmessage', '-center', '-title', title, message],
    ['notify-send', title, message],
  ];
}

/** Shows a message without a browser, and waits until the user has closed it. */
export async function showSystemMessage(title: string, message: string): Promise<void> {
  const env = { ...process.env, TOVIRA_TITLE: title, TOVIRA_MESSAGE: message };
  for (const [program, ...args] of listCommands(title, message)) {
    const child = spawn(program, args, { env, stdio: 'ignore', windowsHide: true });
    const isShown = await succeeds(once(child, 'exit')); // else there is no such program
    if (isShown) return;
  }
}
