// What the system would run, or install, when somebody opens it.

const PROGRAMS = [
  // Windows.
  "exe",
  "com",
  "bat",
  "cmd",
  "scr",
  "pif",
  "cpl",
  "msi",
  "msp",
  "msix",
  "msixbundle",
  "appx",
  "appxbundle",
  // Its scripts and settings.
  "ps1",
  "ps1xml",
  "psc1",
  "vbs",
  "vbe",
  "jse",
  "wsf",
  "wsh",
  "hta",
  "msc",
  "reg",
  "inf",
  "scf",
  "chm",
  "xll",
  // macOS.
  "app",
  "command",
  "tool",
  "terminal",
  "workflow",
  "action",
  "scpt",
  "pkg",
  "mpkg",
  "mobileconfig",
  // Linux.
  "desktop",
  "appimage",
  "run",
  "flatpakref",
  "deb",
  "rpm",
  "sh",
  "bash",
  "zsh",
  "csh",
  "ksh",
  "fish",
  // Other platforms, and installers.
  "jar",
  "jnlp",
  "pyz",
  "application",
  "appref-ms",
  "appinstaller",
  "settingcontent-ms",
  "diagcab",
  // Files that lead to others.
  "lnk",
  "url",
  "website",
  "webloc",
  "inetloc",
  "fileloc",
  "library-ms",
  "search-ms",
];
/** Sources that Windows hands to their interpreter, and other systems to an editor. */
const WINDOWS_SCRIPTS = ["js", "py", "pyw", "pyc", "rb", "rbw", "pl", "php", "lua", "tcl"];

const ENDING = /\.([^.\\/]+?)[. ]*$/;

export function isProgram(path: string, mode: number, platform: NodeJS.Platform): boolean {
  const ending = ENDING.exec(path)?.[1]?.toLowerCase() ?? "";
  if (PROGRAMS.includes(ending)) return true;
  return platform === "win32" ? WINDOWS_SCRIPTS.includes(ending) : (mode & 0o111) !== 0;
}
