import { askAhead } from "./device/asked-ahead";

// Imported before everything else: the rest of the page's code takes longer to run than the answers to come.
if (window.mivo) askAhead(window.mivo);
