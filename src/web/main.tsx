import "./first-requests";
import "./no-eval";
import { bindWindowState } from "./device/window-state";
import { firstTexts } from "./first-texts";
import { mountApp } from "./shell/mount";
import "./styles.css";

// The window tells its state once, as soon as this code has run.
bindWindowState(document);
void firstTexts.then(() => mountApp(window));
