// All that a recording needs of the browser's sound, as one part of the page.
export { playDictationChime } from "../voice/chime";
export { captureMicrophone } from "../voice/microphone";
