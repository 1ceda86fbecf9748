/** Where Claude's browser extension is to be had; one page serves all browsers. */
export const CLAUDE_EXTENSION_URL: string =
  import.meta.env.VITE_MIVO_CLAUDE_EXTENSION_URL ??
  "https://chromewebstore.google.com/detail/claude/fcoeoabgfenejglbffodgkkbkcdhcgfn";
