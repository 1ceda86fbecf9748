const english = {
  "change.kind": "Ask to change",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} didn’t find anything new to keep} one {{agent} learned one thing} other {{agent} learned # things}}",
  "needsYou.item.learningFrom": "{agent} is learning from “{chat}”",
  "needsYou.item.learningFromScheduledRun": "{agent} is learning from a scheduled run",
  "needsYou.title": "Needs you",
  "notifications.approval.title": "{agent} needs your OK",
  "notifications.result.title": "{agent} finished a scheduled task ✅",
  "notifications.stopped.title": "{agent} stopped before finishing",
} as const;

const norwegian: Readonly<Record<keyof typeof english, string>> = {
  "change.kind": "Be om endring",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} fant ikke noe nytt å ta vare på} one {{agent} lærte én ting} other {{agent} lærte # ting}}",
  "needsYou.item.learningFrom": "{agent} lærer av «{chat}»",
  "needsYou.item.learningFromScheduledRun": "{agent} lærer av en planlagt kjøring",
  "needsYou.title": "Trenger deg",
  "notifications.approval.title": "{agent} venter på ditt ja",
  "notifications.result.title": "{agent} er ferdig med en planlagt oppgave ✅",
  "notifications.stopped.title": "{agent} stoppet før oppgaven var ferdig",
};

const portuguese: Readonly<Record<keyof typeof english, string>> = {
  "change.kind": "Pedir mudança",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} não encontrou nada novo para guardar} one {{agent} aprendeu uma coisa} other {{agent} aprendeu # coisas}}",
  "needsYou.item.learningFrom": "{agent} está aprendendo com “{chat}”",
  "needsYou.item.learningFromScheduledRun": "{agent} está aprendendo com uma execução agendada",
  "needsYou.title": "Precisa de você",
  "notifications.approval.title": "{agent} precisa do seu OK",
  "notifications.result.title": "{agent} concluiu uma tarefa agendada ✅",
  "notifications.stopped.title": "{agent} parou antes de terminar",
};

export const NOTIFICATION_MESSAGES = { en: english, "nb-NO": norwegian, "pt-BR": portuguese };
