/*
 * Holds Norwegian text for the app's surroundings: updates, window controls, the handoff to the
 * browser, the side panel and the message composer with its attachments. The keys fall under
 * several prefixes rather than one, so a text is found by its full key and not by the name of the
 * table. Partial makes each key optional, which means the type checker won't report an English
 * text that has no Norwegian counterpart here.
 */
import type { EN_FRAME } from "../en/frame";
import type { Translation } from "../join";

/**
 * Some limits are written into the sentences: 10 images per message and 100 MB for uploads. They
 * must be edited by hand if those limits change, whereas the desktop size message takes {limit}
 * and {bytes} from its caller. The update detail quotes the button label Oppdater, so renaming the
 * button means changing that sentence too. The countdown repeats the whole sentence in each plural
 * branch: 1 gives "1 sekund", while 0 and 10 use the other form, "0 sekunder" and "10 sekunder".
 * {modifier} stands for a key name placed before "+Enter".
 */
export const NB_FRAME: Partial<Translation<typeof EN_FRAME>> = {
  "updateReady.download": "Oppdater",
  "updateReady.manual.copy": "Kopier kommando",
  "updateReady.title": "En oppdatering er tilgjengelig",
  "updateReady.detail": "Velg Oppdater for å laste den ned. Mivo starter deretter på nytt automatisk.",
  "updateReady.retry": "Prøv igjen",
  "updateReady.downloading.title": "Laster ned oppdateringen",
  "updateReady.downloading.detail": "Mivo starter på nytt når nedlastingen er ferdig.",
  "updateReady.installing.title": "Installerer oppdateringen",
  "app.updated.countdown":
    "{seconds, plural, one {Laster inn på nytt om # sekund. Teksten din er beholdt.} other {Laster inn på nytt om # sekunder. Teksten din er beholdt.}}",
  "app.updated.reloadNow": "Last inn nå",
  "app.updated.reload": "Last inn på nytt",
  "windowControls.minimise": "Minimer",
  "windowControls.maximise": "Maksimer",
  "windowControls.restore": "Gjenopprett",
  "windowControls.close": "Lukk",
  "handoff.opening": "Åpner nettleseren din…",
  "handoff.openAgain": "Åpne siden igjen",
  "handoff.waiting.title": "Fullfør i nettleseren din",
  "panel.show": "Vis sidepanel",
  "panel.hide": "Skjul sidepanel",
  "panel.showChanged": "Vis sidepanel (nytt innhold)",
  "panel.tabs": "Faner i sidepanelet",
  "panel.widen": "Utvid over samtalen",
  "panel.narrow": "Tilbake ved siden av samtalen",
  "panel.tab.close": "Lukk {title}",
  "composer.hint.newline": "Enter legger til en linje · {modifier}+Enter sender",
  "composer.hint.send": "Enter sender · Shift+Enter legger til en linje",
  "composer.attach.button": "Legg ved",
  "composer.attach.files": "Legg til filer",
  "composer.attach.folder": "Legg til en mappe",
  "composer.attach.list": "Vedlegg",
  "composer.attach.remove": "Fjern {name}",
  "composer.attach.drop": "Slipp bilder eller filer her",
  "composer.attach.failedTitle": "Kunne ikke legge ved dette",
  "composer.attach.rejected":
    "{count, plural, one {# sluppet element kan ikke legges ved. Bare filer, mapper og lenker fungerer.} other {# slippede elementer kan ikke legges ved. Bare filer, mapper og lenker fungerer.}}",
  "composer.attach.heicUnsupported": "HEIC støttes ikke her.",
  "composer.attach.wrongType":
    "Denne filen kan ikke lastes opp. Velg en JPEG-, PNG-, WebP-, GIF-, HEIC-, PDF- eller Office-fil.",
  "composer.attach.moreImages": "{count, plural, one {# bilde til lagt ved} other {# flere bilder lagt ved}}",
  "composer.attach.uploadFailed": "Vi kunne ikke laste opp {name}. Prøv igjen, eller fjern filen.",
  "composer.attach.tooMany":
    "Du kan legge til opptil 10 bilder per melding. Fjern et bilde for å legge til et nytt.",
  "composer.attach.link": "Legg til en lenke",
  "composer.attach.waiting": "Venter på opplasting",
  "composer.attach.progress": "Laster opp… {done} av {total}",
  "composer.attach.reconnecting": "Kobler til igjen… {done} av {total}",
  "composer.attach.reselect":
    "Mivo trenger {name} på nytt for å fullføre opplastingen. Velg filen på nytt, eller fjern den.",
  "composer.attach.exactSize": "{bytes} byte",
  "composer.attach.tooLargeUpload":
    "Denne filen er større enn 100 MB. Velg en mindre fil eller del en lenke.",
  "composer.attach.tooLargeDesktop":
    "Denne filen er større enn {limit} ({bytes} byte). Velg en mindre fil eller del en lenke.",
  "composer.imageRecovery.updateNeeded":
    "Denne versjonen av {engine} kan ikke bekrefte at standardmodellen ser bilder. En oppdatering løser det.",
  "composer.imageRecovery.update": "Oppdater {engine}",
  "composer.imageRecovery.refused": "{engine} kan ikke se bilder.",
  "composer.imageRecovery.unavailable": "Ingen KI-app kan se bilder.",
  "shell.open.task": "Åpne opplært oppgave",
  "account.offline": "Mivo får ikke kontakt med serverne sine akkurat nå.",
};
