import type { EN_CHAT_CONVERSATION } from "../en/chat-conversation";
import type { Translation } from "../join";

export const NB_CHAT_CONVERSATION: Partial<Translation<typeof EN_CHAT_CONVERSATION>> = {
  "chat.engineMenu.outOfQuota": "Kvote brukt opp",
  "chat.engineMenu.manage": "Administrer KI-apper",
  "chat.limitResume.startOn": "{agent} starter {date} klokken {time}",
  "chat.limitResume.startAt": "{agent} starter klokken {time}",
  "chat.limitResume.startBody": "Kvoten i {engine} er brukt opp til da.",
  "chat.limitResume.waitingAt": "{agent} fortsetter klokken {time}",
  "chat.limitResume.waitingOn": "{agent} fortsetter {date} klokken {time}",
  "chat.limitResume.waitingInOn": "{agent} fortsetter i {engine} {date} klokken {time}",
  "chat.limitResume.body":
    "{engine} kunne ikke fortsette denne samtalen på grunn av en bruksgrense. Samtalen fortsetter der den slapp når grensen nullstilles.",
  "chat.limitResume.continueOn": "Fortsett {date}",
  "chat.steering.reasonQuota": "I kø · venter på kvote i {engine}",
  "chat.steering.send": "Send nå · {agent} leser den ved neste steg og endrer kurs",
  "chat.steering.stop":
    "Stopp · {agent} stopper dette arbeidet. Ventende meldinger sendes med neste melding.",
  "chat.steering.sent": "Sendt · {agent} leser den ved neste steg",
  "chat.steering.sentIdle": "Sendt",
  "chat.steering.read": "{agent} har lest denne",
  "chat.steering.hint": "{agent} leser den underveis.",
  "chat.steering.heldHint": "{agent} leser den når oppgaven er ferdig.",
  "chat.steering.pendingMessage": "Ventende melding",
  "chat.steering.reasonTurnEnd": "I kø · {agent} leser den når oppgaven er ferdig",
  "chat.steering.reasonApproval": "I kø · {agent} venter på godkjenningen din først",
  "chat.steering.reasonAnswer": "I kø · {agent} venter på svaret ditt først",
  "chat.steering.reasonStalled": "I kø · {agent} svarer ikke",
  "chat.steering.reasonGate": "I kø · gjør {agent} klar",
  "chat.steering.reasonStart": "I kø · {agent} starter opp",
  "chat.steering.reasonStopped": "I kø · satt på vent da du stoppet {agent}. Sendes med neste melding.",
  "chat.steering.sendNow": "Send nå",
  "chat.steering.sendNowBody":
    "{agent} stopper steget de er på og leser meldingen din med en gang. Arbeid i det steget kan gå tapt. Filer som allerede er endret, beholdes.",
  "chat.steering.sendNowKeep": "Fortsett å vente",
  "chat.connectorRuntime.connecting": "Kobler til {name} …",
  "chat.connectorRuntime.settingUp": "Klargjør {runtime} for koblinger …",
  "chat.menu.delete": "Slett samtale",
  "chat.working": "{agent} jobber med det…",
  "chat.newMessages": "Nye meldinger",
  "chat.usingSkill": "Følger oppgaven: {task}",
  "chat.helperChat": "Sidesamtale for en del av arbeidet: {chat}",
  "chat.helperChatEngine": "med {engine}",
  "chat.viewProfile": "Se profilen til {agent}",
  "chat.archiveDismissed": "{count, plural, one {Avviste # åpen oppgave.} other {Avviste # åpne oppgaver.}}",
  "chat.thread.asked": "Spurte {names}",
  "chat.thread.readOnly": "Du kan lese denne samtalen. For å styre arbeidet, send en melding til {agent}.",
  "chat.team.from": "Fra {agent}",
  "chat.team.unknownSender": "en teamkollega",
  "chat.team.excerpt": "Snakker med {other}",
  "chat.team.helper": "en hjelper",
  "chat.team.messages": "{count, plural, other {# meld.}}",
  "chat.team.messageHeader": "{from} til {to} · {time}",
  "chat.team.open": "Åpne chatten med {other}",
  "chat.team.openTitled": "Åpne chatten med {other}: «{title}»",
  "chat.team.waiting": "{agent} venter på svar fra {other}…",
  "chat.modelRetry.title": "Venter på svar fra {provider}",
  "chat.modelRetry.attempt": "Prøver igjen (forsøk {attempt})",
  "chat.modelRetry.next": "Neste forsøk om {seconds} s",
  "chat.modelRetry.reasonBusy": "{provider} er opptatt akkurat nå.",
  "chat.modelRetry.reasonRateLimited": "{provider} ber oss vente litt.",
  "chat.scheduledRun.title": "Planlagt kjøring · {schedule}",
  "chat.scheduledRun.plain": "Planlagt kjøring",
  "chat.helper.ownNotes": "Notatene til {agent}",
  "chat.helper.someone": "En hjelper",
  "chat.helper.asker": "Hjelperen til {agent}",
  "chat.step.readFiles": "Leste {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.step.editFiles": "Opprettet eller endret {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.step.deleteFiles": "Slettet {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.step.moveFiles":
    "Flyttet eller endret navn på {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.step.runCommand": "Kjørte en kommando i {project}",
  "chat.step.openWebsite": "Åpnet nettstedet {site}",
  "chat.step.sendMessage": "Sendte {kind, select, email {en e-post} other {en melding}} til {recipient}",
  "chat.step.askedHelper": "{described, select, yes {Ba en hjelper: {task}} other {Ba en hjelper om hjelp}}",
  "chat.step.mcp":
    "{action, select, search {Søkte i {target}} read {Leste {target}} create {Opprettet {target}} change {Endret {target}} delete {Slettet {target}} send {Sendte {target}} other {Brukte {target}}}",
  "chat.step.runtime":
    "{action, select, started {Startet en hjelper} messaged {Sendte en melding til en hjelper} checkedApps {Sjekket hvilke KI-apper som er klare} readUpdate {Leste en oppdatering fra en hjelper} checked {Sjekket en hjelper} stopped {Stoppet en hjelper} other {Jobbet med hjelperne sine}}",
  "chat.step.followedTask":
    "{known, select, yes {Fulgte instruksjonene for oppgaven: {task}} other {Fulgte instruksjonene for oppgaven}}",
  "chat.step.approvedAt": "Du sa ja kl. {time}",
  "chat.step.deniedAt": "Du avslo kl. {time}",
  "chat.step.deniedInsteadAt": "Du sa nei og ga instruksjoner kl. {time}",
  "chat.step.appStopped": "{engine} stoppet dette.",
  "chat.step.appStoppedDetail": "Meldingen fra {engine} ligger i detaljene for steget.",
  "chat.step.safetyBlocked":
    "Sikkerhetskontrollen i {engine} stoppet dette. Vil du at {agent} skal gjøre det, bytter du denne chatten til «{mode}» og ber om det igjen, eller du gjør dette steget selv.",
  "chat.step.computer":
    "{action, select, look {Så på skjermen din} click {Klikket på skjermen din} type {Skrev på datamaskinen din} other {Brukte datamaskinen din}}",
  "chat.steps.ran": "{count, plural, one {Kjørte # steg} other {Kjørte # steg}}",
  "chat.steps.running":
    "{count, plural, =0 {{step}} one {Kjørte # steg · {step}} other {Kjørte # steg · {step}}}",
  "chat.mcp.object":
    "{item, select, thread {en tråd i {service}} message {en melding i {service}} email {en e-post i {service}} draft {et utkast i {service}} event {en hendelse i {service}} file {en fil i {service}} document {et dokument i {service}} other {noe i {service}}}",
  "chat.permission.limit": "Grense: {limit}",
  "chat.permission.groupLabel": "Godkjenning kreves",
  "chat.permission.waiting":
    "{count, plural, one {# spørsmål til etter dette} other {# spørsmål til etter dette}}",
  "chat.permission.instead": "Si til {agent} hva hen skal gjøre i stedet",
  "chat.permission.helperInstead": "Si til hjelperen til {agent} hva hen skal gjøre i stedet",
  "chat.permission.insteadSend": "Send",
  "chat.permission.readFiles":
    "{agent} vil lese {count, plural, one {# fil} other {# filer}} i {project}. Er det greit?",
  "chat.permission.editFiles":
    "{agent} vil opprette eller endre {count, plural, one {# fil} other {# filer}} i {project}. Er det greit?",
  "chat.permission.deleteFiles":
    "{agent} vil slette {count, plural, one {# fil} other {# filer}} i {project}. Er det greit?",
  "chat.permission.moveFiles":
    "{agent} vil flytte eller endre navn på {count, plural, one {# fil} other {# filer}} i {project}. Er det greit?",
  "chat.permission.runCommand":
    "{agent} vil kjøre en kommando på datamaskinen din, i {project}. Er det greit?",
  "chat.permission.openWebsite": "{agent} vil åpne nettstedet {site}. Er det greit?",
  "chat.permission.sendMessage":
    "{agent} vil sende {kind, select, email {en e-post} other {en melding}} til {recipient}. Er det greit?",
  "chat.permission.installSoftware":
    "{agent} vil installere et program som heter {software} på datamaskinen din. Er det greit?",
  "chat.permission.useTool": "{agent} vil bruke {tool}. Er det greit?",
  "chat.permission.parentApproved": "{agent} godkjente",
  "chat.permission.parentDenied": "{agent} avslo",
  "chat.folderConfirmation.delete.title": "Slette «{folder}»?",
  "chat.folderConfirmation.move.title": "Flytte «{folder}»?",
  "chat.folderConfirmation.rename.title": "Gi «{folder}» nytt navn?",
  "chat.ask.createFile":
    "{agent} vil gjerne opprette {target} {where, select, project {i prosjektmappen} folder {i mappen {folder}} other {i {folder}, utenfor prosjektet}}.",
  "chat.ask.changeFile":
    "{agent} vil gjerne endre {target} {where, select, project {i prosjektmappen} folder {i mappen {folder}} other {i {folder}, utenfor prosjektet}}.",
  "chat.ask.readFile":
    "{where, select, beyond {{agent} vil gjerne se utenfor det du har delt: lese {target} i {folder}.} other {{agent} vil gjerne lese {target} {where, select, project {i prosjektmappen} folder {i mappen {folder}} other {i {folder}, utenfor prosjektet}}.}}",
  "chat.ask.runCommand":
    "{described, select, yes {{agent} vil gjerne kjøre en kommando på datamaskinen din, {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}, utenfor det du har delt} other {i {folder}, utenfor prosjektet}}: {description}{changes, select, yes { — og også {also}} other {}}.} other {{where, select, beyond {{agent} vil gjerne se utenfor det du har delt: {actions}.} other {{agent} vil gjerne {actions}.}}}}",
  "chat.ask.commandAction":
    "{intent, select, list {vise filene {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} read {{named, select, yes {lese {target}} other {lese filer}} {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} search {søke i filene {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} history {sjekke historikken {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} write {{named, select, yes {skrive til {target}} other {endre filer}} {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} delete {{named, select, yes {slette {target}} other {slette filer}} {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} move {{named, select, yes {flytte {target}} other {flytte filer}} {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} install {installere programvare {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} script {kjøre et skript {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}} other {kjøre en kommando {where, select, project {i prosjektmappen} folder {i mappen {folder}} beyond {i {folder}} other {i {folder}, utenfor prosjektet}}}}",
  "chat.ask.commandActions":
    "{more, select, yes {{first}, {second}, {third} og mer} other {{count, plural, =1 {{first}} =2 {{first} og {second}} other {{first}, {second} og {third}}}}}",
  "chat.ask.openWebsite": "{agent} vil gjerne åpne en side på nettstedet {target}.",
  "chat.ask.mcpTool":
    "{agent} vil gjerne {action, select, search {søke i {target}} read {lese {target}} create {opprette {target}} change {endre {target}} delete {slette {target}} send {sende {target}} other {bruke {target}}}.",
  "chat.ask.useTool": "{agent} vil gjerne bruke verktøyet {target}.",
  "chat.ask.computer":
    "{agent} vil gjerne {action, select, look {se på skjermen din} click {klikke på noe på skjermen din} type {skrive på datamaskinen din} other {styre datamaskinen din}}.",
  "chat.internal.instructions": "{agent} oppdaterte instruksjonene sine",
  "chat.internal.memory": "{agent} lagret noe å huske",
  "chat.internal.skill": "{agent} oppdaterte hvordan den gjør en oppgave",
  "chat.permissionApproved.readFiles":
    "Du sa ja: lese {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.permissionApproved.editFiles":
    "Du sa ja: opprette eller endre {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.permissionApproved.deleteFiles":
    "Du sa ja: slette {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.permissionApproved.moveFiles":
    "Du sa ja: flytte eller endre navn på {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.permissionApproved.sendMessage":
    "Du sa ja: sende {kind, select, email {en e-post} other {en melding}} til {recipient}",
  "chat.permissionDenied.readFiles":
    "Du avslo: lese {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.permissionDenied.editFiles":
    "Du avslo: opprette eller endre {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.permissionDenied.deleteFiles":
    "Du avslo: slette {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.permissionDenied.moveFiles":
    "Du avslo: flytte eller endre navn på {count, plural, one {# fil} other {# filer}} i {project}",
  "chat.permissionDenied.sendMessage":
    "Du avslo: sende {kind, select, email {en e-post} other {en melding}} til {recipient}",
  "chat.permissionBlocked.readFiles":
    "{agent} prøvde å lese {count, plural, one {# fil} other {# filer}} i {project}.",
  "chat.permissionBlocked.editFiles":
    "{agent} prøvde å opprette eller endre {count, plural, one {# fil} other {# filer}} i {project}.",
  "chat.permissionBlocked.deleteFiles":
    "{agent} prøvde å slette {count, plural, one {# fil} other {# filer}} i {project}.",
  "chat.permissionBlocked.moveFiles":
    "{agent} prøvde å flytte eller endre navn på {count, plural, one {# fil} other {# filer}} i {project}.",
  "chat.permissionBlocked.sendMessage":
    "{agent} prøvde å sende {kind, select, email {en e-post} other {en melding}} til {recipient}.",
  "chat.blocked.title": "Mivo stoppet dette. Grense: {limit}",
  "chat.blocked.askFirst": "Spør meg først i stedet",
  "chat.blocked.askFirstDone": "«{limit}» spør deg nå først. Be {agent} prøve igjen.",
  "chat.composer.label": "Melding til {agent}",
  "chat.composer.placeholder": "Skriv en melding til {agent}…",
  "chat.composer.send": "Send",
  "chat.composer.sending": "Sender…",
  "chat.capacity.title": "Åpne samtaler som bruker de tilgjengelige plassene",
  "chat.capacity.stopNotice":
    "Stopp én for å få plass, og prøv igjen. Arbeidet som pågår, stopper; samtalen blir lagret.",
  "chat.limitsWaiting.title": "Mivo holder fortsatt på å sette opp grensene til {agent}",
  "chat.tasksPanel.tab": "Oppgavene til {agent}",
  "chat.progress.readFiles": "Jobber fortsatt: leser filer, {minutes} min {seconds} s",
  "chat.progress.editFiles": "Jobber fortsatt: redigerer filer, {minutes} min {seconds} s",
  "chat.progress.deleteFiles": "Jobber fortsatt: sletter filer, {minutes} min {seconds} s",
  "chat.progress.moveFiles": "Jobber fortsatt: flytter filer, {minutes} min {seconds} s",
  "chat.progress.runCommand": "Jobber fortsatt: kjører en kommando, {minutes} min {seconds} s",
  "chat.progress.openWebsite": "Jobber fortsatt: åpner et nettsted, {minutes} min {seconds} s",
  "chat.progress.sendMessage": "Jobber fortsatt: sender en melding, {minutes} min {seconds} s",
  "chat.progress.installSoftware": "Jobber fortsatt: installerer et program, {minutes} min {seconds} s",
  "chat.progress.useTool": "Jobber fortsatt: bruker et verktøy, {minutes} min {seconds} s",
  "chat.engineChip.modelChanging": "Bytter modell …",
  "chat.engineChip.switching": "Bytter til {engine} …",
  "chat.helperCard.title":
    "{described, select, yes {{agent} ba en hjelper: {task}} other {{agent} ba en hjelper om hjelp}}",
  "chat.helperCard.session": "Hjelperen til {agent}: {title}",
  "chat.helperCard.state":
    "{state, select, working {Jobber} waiting {Venter på deg} done {Ferdig} stopped {Stoppet} other {Ble ikke ferdig}}",
  "chat.helperCard.open": "Se alt hjelperen gjorde",
  "chat.learning.running":
    "{source, select, scheduled {{agent} lærer av denne kjøringen…} other {{agent} lærer av denne chatten…}}",
  "chat.syncConflict.title": "Det finnes to versjoner av {file} fordi filene dine synkroniseres.",
  "chat.syncConflict.titleMany":
    "{count, plural, one {# fil har} other {# filer har}} to versjoner fordi filene dine synkroniseres.",
  "chat.engineError.title": "{agent} fikk et problem med {engine}",
  "chat.engineError.clashTitle": "{engine} kunne ikke logge inn et øyeblikk",
  "chat.engineError.startTitle": "{engine} startet ikke",
  "chat.engineError.claudeAccountMismatch":
    "Denne samtalen tilhører en annen Claude-konto eller API-nøkkel. Start en ny samtale for å bruke den du er logget på med nå.",
  "chat.engineError.claudeUnknownOptionBody":
    "Claude Code gjenkjente ikke et oppstartsalternativ. Oppdater Claude Code, og prøv igjen.",
  "chat.relayBusy.title": "Mivo er opptatt, prøver igjen om {seconds} s",
};
