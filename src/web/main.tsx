import "./first-requests";
import "./no-eval";
import { bindWindowState } from "./device/window-state";
import { firstTexts } from "./first-texts";
import { drawApp, startApp } from "./shell/mount";
import { ignoreMisplacedPresses } from "./ui/second-press";
import { hideNeedlessTitles } from "./ui/whole-titles";
import "./styles.css";

// The window tells its state once, as soon as this code has run.
bindWindowState(document);
ignoreMisplacedPresses(document);
hideNeedlessTitles(document);
startApp(window);
void firstTexts.then(() => drawApp(window));
