// The sign-in library works on Node 20, but says at each start that it is not made for it. That one line is kept from
// whoever starts Mivo; every other warning still shows.
if (Number.parseInt(process.versions.node, 10) < 22) {
  const { warn } = console;
  console.warn = (...message: unknown[]) => {
    if (!String(message[0]).includes("Unsupported runtime")) return warn(...message);
    console.warn = warn;
  };
}
