import "./no-eval";
import { installLanguage } from "./i18n/language";
import "./styles.css";

/** The texts, whose language is known only now, come side by side with the rest. */
async function start(): Promise<void> {
  const texts = installLanguage(window, localStorage);
  const { mountApp } = await import("./shell/mount");
  await texts;
  mountApp(window);
}

void start();
