import "./no-eval";
import { mountApp } from "./shell/mount";
import "./styles.css";

mountApp(window);
