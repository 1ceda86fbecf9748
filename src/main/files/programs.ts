// What only shows or edits a file when somebody opens it. Of all else nobody knows whether it would run, install or change
// something: there are too many such kinds, and each program that is installed adds some.

const words = (list: string): ReadonlySet<string> => new Set(list.trim().split(/\s+/));

const DOCUMENTS = words(`
  txt text md markdown mdx rst adoc org tex bib log csv tsv json jsonc json5 jsonl ndjson geojson yaml yml toml xml xsd ini
  conf cfg properties diff patch srt vtt ics vcf eml
  html htm xhtml css scss less
  pdf doc docx dotx odt ott rtf pages xls xlsx xltx ods numbers ppt pptx potx odp odg key epub mobi djvu
  png apng jpg jpeg gif webp avif heic heif bmp tif tiff ico svg psd ai eps xcf kra sketch fig drawio excalidraw dng cr2 nef
  mp3 wav flac ogg oga opus m4a aac aif aiff mid midi mp4 m4v mov avi mkv webm mpg mpeg ogv wmv
  zip gz tgz tar bz2 xz zst 7z rar
  db sqlite sqlite3 parquet ipynb kml gpx stl obj step stp 3mf glb gltf dwg dxf
  ttf otf woff woff2
`);

/** Windows hands some of these to what runs them. */
const SOURCES = words(`
  ts tsx mts cts jsx mjs cjs vue svelte astro go rs java kt kts scala swift c h cc cpp cxx hpp cs fs m mm dart ex exs erl hs
  clj r jl zig nim sql graphql gql proto tf hcl nix lock gradle cmake mk sum mod gitignore gitattributes dockerignore
  editorconfig env example sample
`);
/** These run on a Mac, too, where their language was installed by its makers. */
const SCRIPTS = words("js py rb pl php lua tcl");

const ENDING = /\.([^.\\/]+?)[. ]*$/;

/** Whether a file may do more than show itself when it is opened; null for a name that says nothing of it. */
export function isProgram(path: string, mode: number, platform: NodeJS.Platform): boolean | null {
  if (platform !== "win32" && (mode & 0o111) !== 0) return true;
  const ending = ENDING.exec(path)?.[1]?.toLowerCase();
  if (ending === undefined) return null;
  const isSource = platform !== "win32" && SOURCES.has(ending);
  return !(DOCUMENTS.has(ending) || isSource || (platform === "linux" && SCRIPTS.has(ending)));
}
