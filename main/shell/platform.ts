// Links, notifications and similar things, done by small programs of the operating system. These are
// never started through a shell, because links and texts come from outside.

import { spawn, spawnSync } from "node:child_process";
import { accessSync, chmodSync, constants, mkdirSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

/**
 * Program and arguments stay apart until spawn, so a space or quote in an argument needs no
 * escaping. Only the link registration below joins them into one line, and it does its own
 * quoting.
 */
export interface Command {
  program: string;
  args: string[];
}

/** Whether an address should open in the user's own browser or mail program. */
export function isExternalLink(url: string): boolean {
  return /^(https?|mailto):/i.test(url);
}

export function openCommand(url: string): Command {
  if (process.platform === "darwin") return { program: "open", args: [url] };
  if (process.platform === "win32") {
    // rundll32 calls a function inside a DLL and passes the address on to it. The usual "start" is
    // built into cmd, so it would need a shell.
    return { program: "rundll32", args: ["url.dll,FileProtocolHandler", url] };
  }
  return { program: "xdg-open", args: [url] };
}

export function notifyCommand(title: string, body: string, platform = process.platform): Command {
  if (platform === "darwin") {
    // The script is constant. Title and body follow as its arguments, and "--" keeps a title such
    // as "-e" from being read as an option.
    const script =
      "on run argv\ndisplay notification (item 2 of argv) with title (item 1 of argv)\nend run";
    return { program: "osascript", args: ["-e", script, "--", title, body] };
  }
  if (platform === "win32") {
    // As encoded data, since PowerShell might execute texts inside the script.
    const encoded = Buffer.from(JSON.stringify([title, body])).toString("base64");
    // Base64 has no quote character, so the text can't end the quoted string around it. The JSON
    // array keeps title and body apart, as $texts[0] and $texts[1].
    const script = `
      $texts = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${encoded}')) | ConvertFrom-Json
      $kind = [Windows.UI.Notifications.ToastNotificationManager, Windows.UI.Notifications, ContentType = WindowsRuntime]
      $toast = $kind::GetTemplateContent([Windows.UI.Notifications.ToastTemplateType]::ToastText02)
      $lines = $toast.GetElementsByTagName('text')
      $lines.Item(0).InnerText = $texts[0]; $lines.Item(1).InnerText = $texts[1]
      $kind::CreateToastNotifier('Velmora').Show([Windows.UI.Notifications.ToastNotification]::new($toast))`;
    return { program: "powershell", args: ["-NoProfile", "-Command", script] };
  }
  return { program: "notify-send", args: ["--app-name=Velmora", "--", title, body] };
}

export function beepCommand(): Command {
  if (process.platform === "darwin") return { program: "osascript", args: ["-e", "beep"] };
  if (process.platform === "win32") {
    return { program: "powershell", args: ["-NoProfile", "-Command", "[console]::beep()"] };
  }
  return { program: "canberra-gtk-play", args: ["--id=bell"] };
}

export function systemIsDark(): boolean {
  // Blocks until the program ends. If it can't be started, stdout is null and becomes an empty
  // text, which counts as light in all three cases below.
  const answerOf = (program: string, ...args: string[]) =>
    spawnSync(program, args, { encoding: "utf8" }).stdout ?? "";
  if (process.platform === "darwin") {
    // The setting exists only in dark mode. In light mode the program writes its complaint to
    // stderr, so stdout has nothing to match.
    return answerOf("defaults", "read", "-g", "AppleInterfaceStyle").includes("Dark");
  }
  if (process.platform === "win32") {
    const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize";
    // The value asks about light, so zero means dark. reg prints it as 0x0, and a missing value
    // counts as light.
    return /\b0x0\b/.test(answerOf("reg", "query", key, "/v", "AppsUseLightTheme"));
  }
  return answerOf("gsettings", "get", "org.gnome.desktop.interface", "color-scheme").includes(
    "dark",
  );
}

/** Doesn't wait for the program. `onFailure` is called if it is missing or fails. */
export function launch(command: Command, onFailure: () => void = () => {}): void {
  // Own process group, no shared streams and unref() below: together they let the host exit while
  // the program is still running.
  const child = spawn(command.program, command.args, { stdio: "ignore", detached: true });
  // Without a listener, Node would throw this event as an uncaught exception. That is why even the
  // default is an empty function.
  child.once("error", onFailure);
  // The code is 0 after success and null after a signal, so neither counts as a failure here.
  child.once("exit", (code) => code && onFailure());
  child.unref();
}

export function isInstalled(program: string): boolean {
  const path = process.env.PATH ?? "";
  // Empty entries in PATH are skipped, so the current folder is never searched by accident. The
  // name is tried as given, without adding an extension.
  return path.split(delimiter).some((folder) => folder && isProgram(join(folder, program)));
}

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    // Folders usually have the execute permission too, so accessSync alone would accept them. A
    // missing path throws and ends up as false.
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** Makes the command open links with these schemes. On macOS only an installed application can. */
export function registerSchemes(
  schemes: string[],
  command: Command,
  run: (command: Command) => void = launch,
): void {
  // The registry is written directly, so `run` is used on Linux only.
  if (process.platform === "win32") return registerOnWindows(schemes, command);
  if (process.platform !== "linux") return;

  const applications = join(
    process.env.XDG_DATA_HOME ?? join(homedir(), ".local/share"),
    "applications",
  );
  // %u stays outside the quotes, because the desktop replaces it with the link only there.
  const quoted = [command.program, ...command.args].map(quoteDesktopArgument).join(" ");
  // For the scheme "abc" the last key reads MimeType=x-scheme-handler/abc; and the empty item at
  // the end gives the file its final line break.
  const entry = [
    "[Desktop Entry]",
    "Type=Application",
    "Name=Velmora",
    `Exec=${quoted} %u`,
    "NoDisplay=true",
    `MimeType=${schemes.map((scheme) => `x-scheme-handler/${scheme};`).join("")}`,
    "",
  ].join("\n");
  mkdirSync(applications, { recursive: true });
  const file = join(applications, "velmora-links.desktop");
  writeFileSync(file, entry);
  // The mode is set separately, since the umask can narrow that of a new file and an existing file
  // keeps its old one.
  chmodSync(file, 0o644);
  for (const scheme of schemes) {
    // Comes after the file is written, because xdg-mime refers to it by name. With `launch` as the
    // default, nothing waits for these programs.
    run({
      program: "xdg-mime",
      args: ["default", "velmora-links.desktop", `x-scheme-handler/${scheme}`],
    });
  }
}

function quoteDesktopArgument(text: string): string {
  // Escaped twice: for the file, and for the command line within double quotes.
  const escaped = text.replace(/["`$\\]/g, "\\$&").replace(/\\/g, "\\\\");
  // A single % would begin a field code such as %u, so 100% is written as 100%%.
  return `"${escaped.replaceAll("%", "%%")}"`;
}

function registerOnWindows(schemes: string[], command: Command): void {
  // Windows puts the link in place of %1. The quotes keep a path with spaces in one piece: "C:\my
  // apps\node.exe" "%1".
  const line = [command.program, ...command.args, "%1"].map((part) => `"${part}"`).join(" ");
  for (const scheme of schemes) {
    const key = `HKCU\\Software\\Classes\\${scheme}`;
    // With /f an existing value is overwritten. Otherwise reg would ask first, and nobody could
    // answer.
    const add = (args: string[]) => spawnSync("reg", ["add", ...args, "/f"], { stdio: "ignore" });
    add([key, "/ve", "/d", `URL:${scheme}`]);
    // The presence of this value marks the key as a link scheme. Its data isn't used.
    add([key, "/v", "URL Protocol", "/d", ""]);
    add([`${key}\\shell\\open\\command`, "/ve", "/d", line]);
  }
}
