/*
 * Supplies the Bokmål text for the settings screens, from appearance, language and notifications
 * to browser access, data transfer between editions and problem reports. Unlike its sibling
 * catalogs, it also imports a runtime value, the web address, which is built into four strings
 * when the module loads. All other variable parts are brace slots left in the text for later
 * formatting. Many entries belong to a set describing the states of one feature, such as the web
 * connection or device notifications, so an edit to one should be read against the others in its
 * set.
 */
import { WEB_ADDRESS } from "../addresses";
import type { EN_SETTINGS } from "../en/settings";
import type { Translation } from "../join";

/**
 * Two kinds of insertion are used: ${WEB_ADDRESS} in backticks is resolved once on load, while
 * {code} or {product} stays in the string until formatting. Several web messages tell the user to
 * choose "Aktiver nettilgang", the label in settings.web.connect, so renaming it means editing
 * them too; consent likewise quotes alphaCanary.stay. The unknownTime phrase is worded to fit the
 * {time} slot: "sist sett på et ukjent tidspunkt". Language names stay in their own language so
 * speakers can recognise them. The moveToStable confirmation must keep saying that Beta's data is
 * deleted for good without a backup.
 */
export const NB_SETTINGS: Translation<typeof EN_SETTINGS> = {
  "settings.title": "Innstillinger",
  "settings.saveFailed": "Mivo kunne ikke lagre endringen. Prøv igjen.",
  "settings.saveFailedTitle": "Endringen ble ikke lagret",
  "settings.appearance.title": "Utseende",
  "settings.appearance.system": "Samme som systemet",
  "settings.appearance.light": "Lyst",
  "settings.appearance.dark": "Mørkt",
  "settings.density.compact": "Kompakt oppsett",
  "settings.language.title": "Språk",
  "settings.language.system": "Samme som systemet",
  "settings.language.english": "English",
  "settings.language.portugueseBrazil": "Português (Brasil)",
  "settings.language.norwegianBokmal": "Norsk bokmål",
  "settings.enterKey.title": "Enter-tasten",
  "settings.enterKey.newline": "Enter legger til en linje",
  "settings.enterKey.send": "Enter sender",
  "settings.notifications.title": "Varsler",
  "settings.startAtLogin.label": "Start Mivo når jeg logger på datamaskinen",
  "settings.account.title": "Konto",
  "settings.account.provider": "Logget inn med {provider}",
  "settings.account.manage": "Administrer",
  "settings.about.label": "Om Mivo",
  "settings.about.version": "Mivo {version}",
  "settings.about.help": "Mivo-hjelp",
  "settings.about.report": "Rapporter et problem",
  "settings.about.checkUpdates": "Se etter oppdateringer",
  "settings.about.checkingUpdates": "Ser etter oppdateringer…",
  "settings.about.upToDate": "Mivo er oppdatert",
  "settings.about.updateAvailable": "Oppdatering tilgjengelig: versjon {version}",
  "settings.about.moveToStable.label": "Du bruker {product}",
  "settings.about.moveToStable.button": "Flytt til Mivo Beta",
  "settings.about.moveToStable.busy": "Flytter dataene dine…",
  "settings.about.moveToStable.ok": "OK",
  "settings.about.moveToStable.confirm.button": "Overfør og erstatt",
  "settings.about.moveToStable.confirm.title": "Overføre til Mivo Beta?",
  "settings.about.moveToStable.confirm.body":
    "Mivo Beta lukkes, og alle dataene som ligger der, slettes for godt og erstattes med dataene dine fra {product}. Det lages ingen sikkerhetskopi. Deretter åpnes Mivo Beta, og du må logge inn på nytt.",
  "settings.about.moveToStable.notInstalled.title": "Installer Mivo Beta først",
  "settings.about.moveToStable.notInstalled.body":
    "Installer Mivo Beta, og kom tilbake hit for å overføre dataene dine.",
  "settings.about.moveToStable.openOnce.title": "Åpne Mivo Beta først",
  "settings.about.moveToStable.openOnce.body":
    "Åpne Mivo Beta én gang. Kom så tilbake hit og prøv igjen. Ingenting er endret.",
  "settings.about.moveToStable.newerFormat.title": "Oppdater Mivo Beta først",
  "settings.about.moveToStable.newerFormat.body":
    "Denne versjonen av Mivo Beta kan ikke lese dataene dine fra {product}. Oppdater Mivo Beta, og prøv igjen. Ingenting er endret.",
  "settings.about.moveToStable.error.title": "Mivo ble ikke ferdig med å flytte dataene dine",
  "settings.about.moveToStable.error.body": "Dataene dine ligger fortsatt i {product}. Du kan prøve igjen.",
  "settings.report.title": "Rapporter et problem",
  "settings.report.body":
    "Fortell oss hva som gikk galt. Ingenting sendes før du trykker på Send. Mivo legger ved versjonen sin og operativsystemet ditt.",
  "settings.report.what": "Hva skjedde?",
  "settings.report.cancel": "Avbryt",
  "settings.report.send": "Send",
  "settings.report.sending": "Sender…",
  "settings.report.offline":
    "Rapporten kan ikke sendes fordi du ikke er på nett. Send den på nytt når nettet er tilbake.",
  "settings.report.sent": "Takk! Rapporten er sendt.",
  "settings.report.close": "Lukk",
  "settings.report.notSent":
    "Ikke sendt. Mivo kunne ikke sende rapporten. Teksten din er fortsatt her, så du kan prøve igjen.",
  "settings.report.notSentOff": "Ikke sendt. Rapportering er slått av på denne datamaskinen.",
  "settings.report.sentReference": "Takk. Referansen din er {reference}",
  "settings.archivedProjects.title": "Arkiverte prosjekter",
  "settings.archivedProjects.empty":
    "Ingen arkiverte prosjekter. Du kan arkivere et prosjekt fra prosjektmenyen i sidemenyen.",
  "settings.archivedProjects.restore": "Gjenopprett",
  "settings.archivedProjects.none": "Ingen",
  "settings.archivedProjects.more": "Flere valg for {project}",
  "settings.advanced.title": "Avansert",
  "settings.advanced.defaultMode": "Standardmodus for nye samtaler",
  "settings.advanced.continueAfterLimits": "Fortsett samtaler etter bruksgrenser",
  "settings.advanced.yoloConfirmTitle": "La teamkolleger handle uten å spørre?",
  "settings.advanced.yoloConfirmBody":
    "Teamkollegene dine kommer til å kjøre kommandoer, endre filer og bruke nettet uten å spørre deg først. Grenser som blokkerer, stopper dem fortsatt, og grenser med «spør først» spør fortsatt. Du kan slå dette av når som helst.",
  "settings.advanced.yoloConfirm": "Slå på",
  "settings.about.dialog.story":
    "Oppkalt etter den enøyde rødgule katten som holder øye med hver eneste nye versjon",
  "settings.about.dialog.help": "Hjelp",
  "settings.about.dialog.troubleshooting": "Feilsøking",
  "settings.web.title": "Mivo i nettleseren",
  "settings.web.online": `Tilkoblet. Åpne ${WEB_ADDRESS} for å bruke Mivo i nettleseren.`,
  "settings.web.connecting": "Kobler til …",
  "settings.web.loggedOut": "Ikke tilkoblet",
  "settings.web.loginRequired":
    "Tilkoblingen ble avsluttet. Aktiver nettilgang igjen for å fortsette å bruke Mivo i nettleseren.",
  "settings.web.replaced":
    "En annen datamaskin er tilkoblet nå. Aktiver nettilgang for å bruke denne i stedet.",
  "settings.web.disabled": "Tilkobling er slått av på denne datamaskinen.",
  "settings.web.unknown": "Mivo kunne ikke sjekke tilkoblingen.",
  "settings.web.check": "Sjekk tilkoblingen",
  "settings.web.connect": "Aktiver nettilgang",
  "settings.web.waiting": "Venter på nettleseren …",
  "settings.web.finish": "Fullfør innloggingen på siden som ble åpnet i nettleseren din.",
  "settings.web.finishCode":
    "Fullfør innloggingen på siden som ble åpnet i nettleseren din. Hvis den ber om en kode, skriver du inn {code}.",
  "settings.web.disconnect": "Koble fra",
  "settings.web.denied": "Innloggingen ble avslått. Aktiver nettilgang for å prøve igjen.",
  "settings.web.expired": "Innloggingen tok for lang tid. Aktiver nettilgang for å prøve igjen.",
  "settings.web.failed": "Det fungerte ikke. Prøv igjen.",
  "settings.web.connected": "Tilkoblet",
  "settings.web.computer": "Denne datamaskinen",
  "settings.web.host": `${WEB_ADDRESS}`,
  "settings.web.intro": `Koble til denne datamaskinen for å bruke Mivo på ${WEB_ADDRESS} fra hvilken som helst nettleser. Teamkollegene dine jobber videre på denne datamaskinen.`,
  "settings.web.sameAccount":
    "Logg inn der med samme konto. Når du logger ut av Mivo på denne datamaskinen, avsluttes også tilkoblingen.",
  "settings.web.open": `Åpne ${WEB_ADDRESS}`,
  "settings.preferences.title": "Preferanser",
  "settings.performanceTraces.label": "Del ytelsesspor i 3 dager",
  "settings.performanceTraces.active": "På til {date}. Slås av av seg selv.",
  "settings.performanceTraces.learnMore": "Les mer",
  "settings.performanceTraces.alphaLabel": "Del ytelsesspor",
  "settings.performanceTraces.alphaOn": "På så lenge du bruker Mivo Alpha.",
  "settings.performanceTraces.alphaOff": "Deling er slått av.",
  "settings.region.title": "Region",
  "settings.region.system": "Følg systemet",
  "settings.region.empty": "Fant ingen regioner.",
  "settings.region.option": "{country} ({language})",
  "settings.region.variant": "· {tag}",
  "settings.web.replacement.question":
    "Nettilgangen for kontoen din går via {machine}, sist sett {time}. Vil du erstatte den?",
  "settings.web.replacement.consequence":
    "Hvis du erstatter den, kobles denne datamaskinen til i stedet. Fjerntilgangen til {machine} avsluttes.",
  "settings.web.replacement.replace": "Erstatt",
  "settings.web.replacement.cancel": "Avbryt",
  "settings.web.replacement.keptReason":
    "Nettilgang er fortsatt slått av her. Tilgangen via {machine} er uendret. Aktiver nettilgang for å prøve igjen.",
  "settings.web.replacement.unknownTime": "på et ukjent tidspunkt",
  "settings.browsers.title": "Nettlesere",
  "settings.browsers.allowed.title": "Nettlesertilgang",
  "settings.browsers.allowed.remove": "Fjern",
  "settings.browsers.allowed.empty": "Ingen nettlesere er tillatt ennå.",
  "settings.browsers.allowed.loadFailed": "Kunne ikke laste inn nettleserne. Prøv igjen.",
  "settings.browsers.allowed.removeFailed": "Kunne ikke fjerne {browser}. Prøv igjen.",
  "settings.browsers.computer.title": "Datamaskinbruk",
  "settings.browsers.computer.screenRecording": "Skjermopptak",
  "settings.browsers.computer.accessibility": "Tilgjengelighet",
  "settings.browsers.computer.allowed": "Tillatt",
  "settings.browsers.computer.notAllowed": "Ikke tillatt",
  "settings.browsers.computer.screenHelp":
    "Åpne Systeminnstillinger › Personvern og sikkerhet › Skjermopptak og slå på Mivo.",
  "settings.browsers.computer.accessibilityHelp":
    "Åpne Systeminnstillinger › Personvern og sikkerhet › Tilgjengelighet og slå på Mivo.",
  "settings.browsers.computer.checkFailed": "Kunne ikke sjekke tillatelser. Åpne Nettlesere på nytt.",
  "settings.notifications.blocked.detail":
    "Varsler fra Mivo er blokkert i denne nettleseren. Tillat varsler for dette nettstedet i nettleserinnstillingene, og kom så tilbake og slå dem på.",
  "settings.notifications.revoked.detail":
    "Slått av i nettleseren din. Tillat varsler i nettleserinnstillingene, og slå dem på igjen her.",
  "settings.notifications.iosHome.detail":
    "Legg Mivo til på Hjem-skjermen for å slå dette på: trykk på Del, deretter Legg til på Hjem-skjerm, og åpne Mivo derfra.",
  "settings.notifications.noPush.detail":
    "Denne nettleseren kan ikke vise varsler fra Mivo. Åpne Mivo i en annen nettleser på denne enheten, eller bruk Mivo på datamaskinen din.",
  "settings.notifications.device.off":
    "Få et varsel på denne enheten når en teamkollega trenger godkjenningen din, en samtale stopper eller en planlagt oppgave er ferdig.",
  "settings.notifications.device.on":
    "På for denne enheten, også når Mivo er lukket. Stille mens du bruker Mivo på datamaskinen din.",
  "settings.notifications.device.waiting": "Venter på svaret ditt i nettleseren …",
  "settings.notifications.device.blocked": "Blokkert i denne nettleseren.",
  "settings.notifications.device.noPush": "Ikke tilgjengelig i denne nettleseren.",
  "settings.notifications.failed.title": "Varsler ble ikke slått på",
  "settings.notifications.failed.detail":
    "Nettleseren din tillot varsler, men Mivo kunne ikke sette dem opp på denne enheten. Sjekk nettilkoblingen, og prøv igjen.",
  "settings.alphaCanary.title": "Velg hvilken Mivo du vil bruke",
  "settings.alphaCanary.betaIsStable":
    "Mivo er nå i åpen beta. Mivo Beta er den stabile versjonen, klar for det daglige arbeidet.",
  "settings.alphaCanary.risk":
    "Mivo Alpha får nye funksjoner først, mens de fortsatt er uferdige og kan svikte.",
  "settings.alphaCanary.consent":
    "Hvis du velger Bli på Alpha, samtykker du til å dele ytelsesspor så lenge du bruker Mivo Alpha.",
  "settings.alphaCanary.stay": "Bli på Alpha",
  "settings.alphaCanary.chosen": "Du valgte å bli på Alpha",
};
