/*
 * Supplies the Norwegian Bokmål text for connectors, from finding and adding them to signing in,
 * setup, per-chat status and the built-in ones. It is a flat lookup table, and the second part of
 * each key groups messages by the screen or situation they serve. Values are either fixed
 * sentences or templates whose braces are filled in when the message is formatted. Several
 * situations have parallel wordings, for example one for "this computer" and one for "your
 * computer", so a change in meaning usually has to be made in both. The English catalog is used
 * only as a type, which leaves no runtime import.
 */
import type { EN_CONNECTORS } from "../en/connectors";
import type { Translation } from "../join";

/**
 * Names inside braces are part of the message contract and stay untranslated, as do `plural`,
 * `one` and `other`; `#` prints the count, so in `connectors.found.add` 1 gives "Legg til 1
 * kobling" and 3 gives "Legg til 3 koblinger". `connectors.leftOut.many` has just an `other`
 * branch, because the `one` and `two` keys name the connectors instead. Keys ending in `Web` say
 * "datamaskinen din" where their partners say "denne datamaskinen".
 * `connectors.builtIn.chatsEmpty` speaks of chats where it was turned off, while `linuxChatsEmpty`
 * speaks of turned on, since the Linux text describes a default of off. `connectors.setup.blocked`
 * ends in a colon to introduce the sites, whereas `chatBlocked` puts `{hosts}` inside the
 * sentence.
 */
export const NB_CONNECTORS: Translation<typeof EN_CONNECTORS> = {
  "connectors.found.signInUnknown":
    "Du må kanskje logge inn etter at du har lagt den til. Mivo gjenbruker ikke innlogginger fra KI-appene dine.",
  "connectors.found.specificFolder":
    "Satt opp til å kjøre i en bestemt mappe. I Mivo kjører den i mappen til hver samtale, så det er ikke sikkert at den starter.",
  "connectors.found.ignoredSettings": "Mivo bruker ikke disse innstillingene: {settings}",
  "connectors.found.banner":
    "Mivo fant {count, plural, one {# kobling} other {# koblinger}} i KI-appene dine.",
  "connectors.found.review": "Se gjennom",
  "connectors.found.title": "Funnet i KI-appene dine",
  "connectors.found.body":
    "Velg hvilke du vil hente inn i Mivo. De er av fra start, så ingen samtaler bruker dem før du slår dem på.",
  "connectors.found.from": "Fra {apps}",
  "connectors.found.signIn":
    "Du logger inn på nytt etter at du har lagt den til. Mivo gjenbruker ikke innlogginger fra KI-appene dine.",
  "connectors.found.keyInCommand":
    "Kommandoen inneholder en nøkkel. Mivo tar ikke med nøkkelen, så legg den til på nytt etterpå.",
  "connectors.found.add": "Legg til {count, plural, one {# kobling} other {# koblinger}}",
  "connectors.found.later": "Ikke nå",
  "connectors.title": "Koblinger",
  "connectors.intro":
    "Koblinger lar teamkolleger bruke de andre appene dine, som GitHub eller Notion. Hver kobling er av til du slår den på for en samtale, en teamkollega eller et prosjekt.",
  "connectors.reconnect": "Koble til på nytt",
  "connectors.nextChat": "Gjelder fra neste samtale",
  "connectors.manage": "Administrer koblinger",
  "connectors.load.pending": "Laster inn koblingene dine …",
  "connectors.load.failed": "Kunne ikke laste inn koblingene dine.",
  "connectors.add.title": "Legg til en kobling",
  "connectors.add.address": "Legg til med adresse",
  "connectors.row.onTeammate": "På for {teammate}",
  "connectors.row.onProject": "På for prosjektet {project}",
  "connectors.row.onChats": "På i {count, plural, one {# samtale} other {# samtaler}}",
  "connectors.row.onPlaces": "På {count} steder",
  "connectors.row.off": "Ikke slått på ennå",
  "connectors.row.keyMissing": "Nøkkelen mangler",
  "connectors.row.signInExpired": "Innloggingen er utløpt",
  "connectors.row.statusUnavailable": "Ukjent status",
  "connectors.row.signInNeeded": "Innlogging kreves",
  "connectors.row.signInUnknown": "Krever kanskje innlogging",
  "connectors.row.refused": "{app} tillot det ikke",
  "connectors.row.couldNotConnect": "Kunne ikke koble til",
  "connectors.row.unsupported": "{app} kan ikke bruke den",
  "connectors.row.local": "På denne datamaskinen",
  "connectors.row.localWeb": "På datamaskinen din",
  "connectors.empty.title": "Ingen koblinger ennå",
  "connectors.empty.body": "Legg til en for å la teamkolleger bruke en annen app, som GitHub eller Notion.",
  "connectors.publisher.from": "Fra {publisher}",
  "connectors.publisher.github": "Fra {owner} på GitHub",
  "connectors.confirm.title": "Legg til {name}",
  "connectors.confirm.name": "Navn",
  "connectors.confirm.nameHelp": "Navnet du og teamkollegene dine ser i Mivo.",
  "connectors.confirm.key": "Den trenger en nøkkel",
  "connectors.confirm.publisherSays": "{name} skriver:",
  "connectors.confirm.keyStep": "Kopier nøkkelen, og velg deretter Lim inn og lagre.",
  "connectors.confirm.address": "Den trenger din egen adresse",
  "connectors.confirm.addressStep":
    "Kopier adressen din, og velg deretter Lim inn og lagre. Den vises aldri på skjermen.",
  "connectors.confirm.startsOff":
    "Den er av fra start. Slå den på for en samtale, en teamkollega eller et prosjekt når du vil bruke den.",
  "connectors.confirm.submit": "Legg til kobling",
  "connectors.confirm.signIn": "Den krever at du logger inn",
  "connectors.confirm.signInBody":
    "Nettleseren åpnes, så du kan logge inn på {name}. Mivo lagrer innloggingen trygt på denne datamaskinen.",
  "connectors.confirm.signInSubmit": "Legg til og logg inn",
  "connectors.confirm.pasteBodyWeb":
    "Mivo sender den fra utklippstavlen til datamaskinen din og lagrer den trygt der. Den vises aldri på skjermen.",
  "connectors.confirm.signInBodyWeb":
    "Du logger inn på {name} i denne nettleseren. Mivo lagrer innloggingen trygt på datamaskinen din.",
  "connectors.signIn.cancelled": "Du stoppet innloggingen, så {name} er ikke lagt til ennå.",
  "connectors.signIn.failed": "Kunne ikke logge inn på {name}",
  "connectors.signIn.failedDetail": "Innloggingen stoppet før den var ferdig.",
  "connectors.signIn.publicClientUnsupported":
    "Denne tjenesten støtter foreløpig ikke innloggingsmetoden Mivo bruker.",
  "connectors.signIn.removeFailed": "Mivo kunne ikke fjerne {name}. Prøv igjen.",
  "connectors.address.web": "En nettadresse",
  "connectors.address.webBody": "Den kjører hos utvikleren av appen. Adressen begynner med https://.",
  "connectors.address.local": "En kommando på denne datamaskinen",
  "connectors.address.localBody": "Den kjører på denne datamaskinen når en samtale trenger den.",
  "connectors.address.address": "Adresse",
  "connectors.address.command": "Kommando",
  "connectors.address.commandHelp":
    "Lim inn kommandoen fra instruksjonene til appen. Hvis den inneholder en nøkkel, tar du bort nøkkelen. Mivo ber om den i neste steg.",
  "connectors.address.keyQuestionTitle": "Trenger den en nøkkel?",
  "connectors.address.keyQuestionBody":
    "Noen apper trenger en nøkkel fra utvikleren. Hvis instruksjonene ikke nevner noen, kan du hoppe over dette.",
  "connectors.address.addWithoutKey": "Legg til uten nøkkel",
  "connectors.address.addKey": "Legg til en nøkkel",
  "connectors.address.keyStepTitle": "Legg til nøklene den trenger",
  "connectors.address.next": "Neste",
  "connectors.address.localWeb": "En kommando på datamaskinen din",
  "connectors.address.localBodyWeb": "Den kjører på datamaskinen din når en samtale trenger den.",
  "connectors.address.privateHint":
    "Denne adressen inneholder en nøkkel. Mivo lagrer den trygt og viser bare nettstedet.",
  "connectors.detail.where": "Hvor den er slått på",
  "connectors.detail.whereBody":
    "En samtale kan bruke den når den er på for samtalen, teamkollegaen eller prosjektet.",
  "connectors.detail.chatCaption": "{teammate} · {project}",
  "connectors.detail.chatsEmpty": "Ikke slått på i noen enkeltsamtale. Slå den på i samtaledetaljene.",
  "connectors.detail.kindWeb": "På nettet",
  "connectors.detail.kindLocal": "På denne datamaskinen",
  "connectors.detail.keySaved": "Nøkkelen er lagret trygt på denne datamaskinen",
  "connectors.detail.signedIn": "Innloggingen er lagret trygt på denne datamaskinen",
  "connectors.detail.replaceKey": "Erstatt nøkkelen",
  "connectors.detail.remove": "Fjern koblingen",
  "connectors.detail.removeTitle": "Fjerne {name}?",
  "connectors.detail.removeBody":
    "Når du fjerner {name}, slettes også eventuelle nøkler som er lagret for den.",
  "connectors.detail.keyMissingTitle": "Nøkkelen til {name} mangler",
  "connectors.detail.keyMissingBody":
    "Nøkkelen er ikke lenger lagret på denne datamaskinen, så samtaler kan ikke bruke koblingen. Legg til nøkkelen på nytt.",
  "connectors.detail.addKey": "Legg til nøkkelen",
  "connectors.detail.signInExpiredTitle": "Logg inn på {name} på nytt",
  "connectors.detail.signInExpiredBody":
    "Innloggingen er utløpt, så samtaler kan ikke bruke {name} før du kobler til på nytt.",
  "connectors.detail.blockedTitle": "{app} kan ikke bruke {name}",
  "connectors.detail.blockedPolicy":
    "{app}-innstillingene til organisasjonen din tillater det ikke, og Mivo kan ikke endre dem. Samtaler som bruker {app}, fungerer uten {name}.",
  "connectors.detail.kindLocalWeb": "På datamaskinen din",
  "connectors.detail.keySavedWeb": "Nøkkelen er lagret trygt på datamaskinen din",
  "connectors.detail.signedInWeb": "Innloggingen er lagret trygt på datamaskinen din",
  "connectors.detail.keyMissingBodyWeb":
    "Nøkkelen er ikke lenger lagret på datamaskinen din, så samtaler kan ikke bruke koblingen. Legg til nøkkelen på nytt.",
  "connectors.browse.title": "Bla gjennom koblinger",
  "connectors.browse.intro":
    "Fra den offentlige listen på GitHub. Sjekk hvem som publiserer en kobling før du legger den til.",
  "connectors.browse.search": "Søk blant koblinger",
  "connectors.browse.needsKey": "Trenger en nøkkel",
  "connectors.browse.needsAddress": "Trenger din egen adresse",
  "connectors.browse.add": "Legg til",
  "connectors.browse.saved": "{name} er lagt til",
  "connectors.browse.added": "Lagt til",
  "connectors.browse.emptyTitle": "Ingen koblinger passer til «{query}»",
  "connectors.browse.emptyBody":
    "Hvis nettstedet til appen oppgir en adresse, kan du legge til koblingen selv.",
  "connectors.browse.offlineTitle": "Mivo fikk ikke hentet listen over koblinger",
  "connectors.browse.offlineBody":
    "Sjekk nettilkoblingen, og prøv igjen. Du kan fortsatt legge til en kobling med adressen.",
  "connectors.browse.retry": "Prøv igjen",
  "connectors.browse.loadingMore": "Laster inn flere koblinger …",
  "connectors.browse.moreFailed": "Kunne ikke laste inn flere koblinger.",
  "connectors.browse.endOfResults": "Ingen flere treff",
  "connectors.browse.noEntriesTitle": "Ingen tilgjengelige koblinger",
  "connectors.teammate.body": "Disse gjelder alle samtalene til {teammate}.",
  "connectors.project.body": "Disse gjelder alle samtalene i dette prosjektet.",
  "connectors.chat.body": "Endringer her gjelder bare denne samtalen.",
  "connectors.chat.addedBy": "Lagt til av {app}",
  "connectors.chat.addedByBody": "Mivo styrer ikke disse. Endre dem i {app}.",
  "connectors.chat.viaProject": "På for prosjektet {project}",
  "connectors.chat.viaTeammate": "På for {teammate}",
  "connectors.chat.change": "Endre",
  "connectors.chat.notLive": "KI-appen i denne samtalen kan ikke legge den til mens samtalen er i gang.",
  "connectors.leftOut.one": "Denne samtalen ble åpnet uten {name}.",
  "connectors.leftOut.keyMissing": "Nøkkelen er ikke lagret på denne datamaskinen.",
  "connectors.leftOut.keyMissingWeb": "Nøkkelen er ikke lagret på datamaskinen din.",
  "connectors.leftOut.signInExpired": "Innloggingen er utløpt.",
  "connectors.leftOut.refused": "{app} tillot det ikke.",
  "connectors.leftOut.couldNotConnect": "Mivo kunne ikke koble til den.",
  "connectors.leftOut.unsupported": "{app} kan ikke bruke den.",
  "connectors.leftOut.viewConnector": "Vis koblingen",
  "connectors.leftOut.two": "Denne samtalen ble åpnet uten {names}.",
  "connectors.leftOut.many": "Denne samtalen ble åpnet uten {count, plural, other {# koblinger}}.",
  "connectors.leftOut.severalBody": "Samtaledetaljene viser hva hver av dem trenger.",
  "connectors.leftOut.viewDetails": "Vis detaljer",
  "connectors.setup.download": "Last ned {runtime}",
  "connectors.setup.downloading": "Laster ned {runtime} …",
  "connectors.setup.percent": "{percent} %",
  "connectors.setup.install": "Installer {name}",
  "connectors.setup.installing": "Installerer {name} …",
  "connectors.setup.ready": "Klar til bruk",
  "connectors.setup.title": "Klargjør {name}",
  "connectors.setup.body":
    "Den kjører på denne datamaskinen, så Mivo gjør den klar der. Du kan forlate denne siden imens.",
  "connectors.setup.bodyWeb":
    "Den kjører på datamaskinen din, så Mivo gjør den klar der. Du kan forlate denne siden imens.",
  "connectors.setup.readyTitle": "{name} er klar",
  "connectors.setup.readyBody": "Slå den på nedenfor for en teamkollega, et prosjekt eller en samtale.",
  "connectors.setup.working": "Klargjøres …",
  "connectors.setup.addNote":
    "Den kjører på denne datamaskinen. Mivo klargjør den så snart du legger den til, og det kan ta et minutt.",
  "connectors.setup.addNoteWeb":
    "Den kjører på datamaskinen din. Mivo klargjør den så snart du legger den til, og det kan ta et minutt.",
  "connectors.setup.failedTitle": "Kunne ikke klargjøre {name}",
  "connectors.setup.blocked":
    "Nettverket ditt blokkerte nedlastingen. Be IT-avdelingen om å tillate disse nettstedene, og prøv igjen:",
  "connectors.setup.proxy":
    "Proxyen i nettverket ditt krever pålogging, men Mivo kan ikke logge på. Be IT-avdelingen om å slippe Mivo gjennom, og prøv igjen.",
  "connectors.setup.certificate":
    "Nettverket ditt bruker et firmasertifikat som denne datamaskinen ikke stoler på ennå. Be IT-avdelingen om å installere det på denne datamaskinen, og prøv igjen.",
  "connectors.setup.certificateWeb":
    "Nettverket ditt bruker et firmasertifikat som datamaskinen din ikke stoler på ennå. Be IT-avdelingen om å installere det på datamaskinen din, og prøv igjen.",
  "connectors.setup.offline": "Sjekk nettilkoblingen, og prøv igjen.",
  "connectors.setup.failed": "Kunne ikke klargjøres",
  "connectors.setup.rowBlocked": "Blokkert av nettverket ditt",
  "connectors.setup.rowProxy": "Proxyen krever pålogging",
  "connectors.setup.rowCertificate": "Sertifikatet er ikke klarert",
  "connectors.setup.chatBlocked":
    "Nettverket ditt blokkerte klargjøringen. Be IT-avdelingen om å tillate {hosts}, og prøv igjen.",
  "connectors.setup.chatProxy":
    "Proxyen i nettverket ditt krever pålogging. Be IT-avdelingen om å slippe Mivo gjennom, og prøv igjen.",
  "connectors.setup.chatCertificate":
    "Nettverket ditt bruker et firmasertifikat som denne datamaskinen ikke stoler på. Be IT-avdelingen om å installere det, og prøv igjen.",
  "connectors.setup.chatOffline": "Mivo kunne ikke klargjøre den. Sjekk nettilkoblingen, og prøv igjen.",
  "connectors.setup.package": "{package} {version} fra {registry}",
  "connectors.setup.packageUnpinned": "{package} fra {registry}",
  "connectors.setup.other": "Noe gikk galt under klargjøringen. Prøv igjen.",
  "connectors.builtIn.badge": "Innebygd i Mivo",
  "connectors.builtIn.computer": "Lar teamkolleger bruke apper på datamaskinen din.",
  "connectors.builtIn.chrome": "Lar teamkolleger bruke Chrome-nettleseren din.",
  "connectors.builtIn.intro":
    "Koblinger lar teamkolleger bruke datamaskinen din og andre apper, som GitHub eller Notion. De som er innebygd i Mivo, er på fra start. De du legger til, er av fra start.",
  "connectors.builtIn.offTeammate": "Av for {teammate}",
  "connectors.builtIn.offProject": "Av for prosjektet {project}",
  "connectors.builtIn.whereBody":
    "Den er på med mindre du slår den av for en samtale, teamkollegaen eller prosjektet.",
  "connectors.builtIn.introLinux":
    "Koblinger lar teamkolleger bruke datamaskinen din og andre apper, som GitHub eller Notion. De som er innebygd i Mivo, er på fra start, unntatt Datamaskinbruk på Linux. De du legger til, er av fra start.",
  "connectors.builtIn.linuxOff":
    "Av fra start på Linux, der styring av skrivebordet ikke er helt til å stole på ennå. Slå den på for en teamkollega, et prosjekt eller en samtale hvis du vil prøve.",
  "connectors.builtIn.linuxChatsEmpty": "Ikke slått på i noen enkeltsamtale. Slå den på i samtaledetaljene.",
  "connectors.builtIn.chatsEmpty": "Ikke slått av i noen enkeltsamtale. Slå den av i samtaledetaljene.",
  "connectors.builtIn.aside": "Innebygd i Mivo. Du kan slå den av, men ikke fjerne den.",
  "connectors.builtIn.unavailable": "Ikke tilgjengelig for {app}",
};
