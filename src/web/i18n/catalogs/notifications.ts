const english = {
  "notifications.approval.title": "{agent} needs your OK",
  "notifications.result.title": "{agent} finished a scheduled task ✅",
  "notifications.stopped.title": "{agent} stopped before finishing",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} didn’t find anything new to keep} one {{agent} learned one thing} other {{agent} learned # things}}",
  "needsYou.title": "Needs you",
  "needsYou.item.learningFrom": "{agent} is learning from “{chat}”",
  "needsYou.item.learningFromScheduledRun": "{agent} is learning from a scheduled run",
} as const;

const norwegian: Readonly<Record<keyof typeof english, string>> = {
  "notifications.approval.title": "{agent} venter på ditt ja",
  "notifications.result.title": "{agent} er ferdig med en planlagt oppgave ✅",
  "notifications.stopped.title": "{agent} stoppet før oppgaven var ferdig",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} fant ikke noe nytt å ta vare på} one {{agent} lærte én ting} other {{agent} lærte # ting}}",
  "needsYou.title": "Trenger deg",
  "needsYou.item.learningFrom": "{agent} lærer av «{chat}»",
  "needsYou.item.learningFromScheduledRun": "{agent} lærer av en planlagt kjøring",
};

const portuguese: Readonly<Record<keyof typeof english, string>> = {
  "notifications.approval.title": "{agent} precisa do seu OK",
  "notifications.result.title": "{agent} concluiu uma tarefa agendada ✅",
  "notifications.stopped.title": "{agent} parou antes de terminar",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} não encontrou nada novo para guardar} one {{agent} aprendeu uma coisa} other {{agent} aprendeu # coisas}}",
  "needsYou.title": "Precisa de você",
  "needsYou.item.learningFrom": "{agent} está aprendendo com “{chat}”",
  "needsYou.item.learningFromScheduledRun": "{agent} está aprendendo com uma execução agendada",
};

export const NOTIFICATION_MESSAGES = { en: english, "nb-NO": norwegian, "pt-BR": portuguese };
