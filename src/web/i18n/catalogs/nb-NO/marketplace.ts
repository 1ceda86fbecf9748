/*
 * Supplies the Norwegian Bokmål wording for browsing, installing, reporting and publishing
 * marketplace items. The English catalog is imported only as a type, so it disappears at compile
 * time and no English text is pulled in from here; its shape is what the object below is checked
 * against. Nothing is computed: each key maps to a fixed string, and names in braces are slots to
 * be filled when the message is formatted. Plural slots follow ICU MessageFormat syntax.
 */
import type { EN_MARKETPLACE } from "../en/marketplace";
import type { Translation } from "../join";

/**
 * Partial means a key may be left out without a type error, so the compiler will not point out an
 * untranslated entry. Names in braces, such as {licence}, are identifiers and must keep their
 * spelling while the words around them change. The numbered labels have only an "other" branch, so
 * # just prints the number: 3 gives "Lisens 3". Byte needs no plural form in Norwegian, so 1 and
 * 20 give "1 byte" and "20 byte". The limits of 128 characters and 1–2 000 bytes are plain text
 * and must be edited by hand if the enforced limits change; in UTF-8, å takes two bytes, so bytes
 * and characters differ.
 */
export const NB_MARKETPLACE: Partial<Translation<typeof EN_MARKETPLACE>> = {
  "marketplace.installTooLarge":
    "Dette er for stort til å legges til. Velg noe mindre, eller be utgiveren om en mindre versjon.",
  "marketplace.addItem": "Legg til hos meg",
  "marketplace.openInstalled": "Åpne min kopi",
  "marketplace.pinnedCopy":
    "Du kan redigere denne kopien. Oppdateringer fra utgiveren endrer den ikke. Opphavspersonen følger kopien.",
  "marketplace.title": "Markedsplass",
  "marketplace.all": "Alle elementer",
  "marketplace.public": "Offentlig markedsplass",
  "marketplace.loading": "Laster markedsplassen…",
  "marketplace.report": "Rapporter",
  "marketplace.author": "Forfatter: {author}",
  "marketplace.notices": "LICENSE og merknader fra tredjeparter følger hver kopi.",
  "marketplace.sourcePreview": "Forhåndsvisning av fil",
  "marketplace.installing": "Legger til hos {name}…",
  "marketplace.installingBody": "Mivo lagrer filene og kontrollerer resultatet.",
  "marketplace.installed": "Lagt til",
  "marketplace.compatibilityFailed":
    "Kunne ikke kontrollere Mivos versjon. Prøv igjen før du legger til dette elementet.",
  "marketplace.compatibilityFailedTitle": "Mivo-versjonen ble ikke sjekket",
  "marketplace.withdrawn": "Denne oppføringen er trukket tilbake.",
  "marketplace.reportBody":
    "Fortell hva som er galt med oppføringen. Rapporten sendes til markedsplassens operatør.",
  "marketplace.sendReport": "Send rapport",
  "marketplace.reportSent": "Rapport sendt",
  "marketplace.updateBody": "Denne versjonen trenger en nyere Mivo. Oppdater Mivo og prøv igjen.",
  "marketplace.publish": "Publiser på markedsplassen",
  "marketplace.previewBody":
    "Velg filer fra din egen teamkollega eller opplærte oppgave, og les den nøyaktige offentlige kopien.",
  "marketplace.licenceLine": "Lisens: {licence}",
  "marketplace.noticePathNumbered": "Fil med merknader fra opphavspersoner {number, plural, other {#}}",
  "marketplace.noticeAuthorNumbered": "Offentlig forfatternavn {number, plural, other {#}}",
  "marketplace.noticeLicenceNumbered": "Lisens {number, plural, other {#}}",
  "marketplace.selectedOnly":
    "Den fullstendige kopien inneholder de valgte filene og den genererte manifest.json.",
  "marketplace.excluded":
    "Utelat data, minner, samtaler, tidsplaner, påloggingsopplysninger, maskinens filstier og tillatelsesinnstillinger.",
  "marketplace.confirmBody":
    "Alle som er logget inn på Mivo, kan finne og installere denne versjonen så snart du publiserer.",
  "marketplace.publishConsent":
    "Ved å publisere bekrefter du tillatelse til å dele filene med dette forfatternavnet under MIT og beholde tredjepartsmerknader.",
  "marketplace.viewListing": "Vis oppføringen",
  "marketplace.skill": "Opplært oppgave",
  "marketplace.coworker": "Teamkollega",
  "marketplace.searchLimit": "Bruk høyst 128 tegn i søket.",
  "marketplace.previewFailed": "Filene kunne ikke lastes. Velg Vis filer for å prøve igjen.",
  "marketplace.reportLimit": "Beskriv problemet med 1–2 000 byte tekst.",
  "marketplace.fileBytes": "{bytes} byte",
  "marketplace.addNotice": "Legg til kreditering av opphavsperson",
  "marketplace.packageRequired":
    "Ta med LICENSE, instruksjonsfilen og alle oppgitte merknader fra opphavspersoner. Legg til manglende filer i dette elementet, og oppdater forhåndsvisningen.",
  "marketplace.preparing": "Kontrollerer publiseringen…",
  "marketplace.meta": "{kind} · av {author} · versjon {version}",
  "marketplace.addToTeammate": "Legg til hos en teamkollega",
  "marketplace.addCopyTo": "Legg til en redigerbar kopi hos",
  "marketplace.filesTab": "Filer · {count}",
  "marketplace.detailType": "Type",
  "marketplace.publisher": "Utgiver",
  "marketplace.installedTo": "Lagt til hos {name}. Den fungerer i alle prosjekter.",
  "marketplace.excludedFile": "Fjern {file} fra utvalget.",
};
