import "./first-requests";
import "./no-eval";
import { firstTexts } from "./first-texts";
import { mountApp } from "./shell/mount";
import "./styles.css";

void firstTexts.then(() => mountApp(window));
