/**
 * Phrases for recurring schedules in three languages, exported as one table by locale. The English
 * object sets the keys that the other two must have. Ordinals choose the suffix by day: 1 gives
 * "1st", 22 "22nd" and 11 "11th". skills.schedule.within wraps a phrase already built from another
 * entry.
 */
const english = {
  "skills.schedule.weeklyLong": "Every {weekday} at {time}",
  "skills.schedule.monthly":
    "{day, selectordinal, one {#st} two {#nd} few {#rd} other {#th}} of the month {time}",
  "skills.schedule.hourly": "{hours, plural, one {Every hour} other {Every # hours}}",
  "skills.schedule.hourlyFrom":
    "{hours, plural, one {Every hour from {time}} other {Every # hours from {time}}}",
  "skills.schedule.within": "{schedule}, {days}, {from}–{to}",
  "skills.schedule.dayRange": "{first} to {last}",
  "skills.schedule.dailyLong": "Every day at {time}",
} as const;

/**
 * Norwegian writes ordinals with a full stop, so one branch serves any day, and an interval of 2
 * becomes "Hver 2. time".
 */
const norwegian: Readonly<Record<keyof typeof english, string>> = {
  "skills.schedule.weeklyLong": "Hver {weekday} kl. {time}",
  "skills.schedule.monthly": "{day, selectordinal, other {#.}} hver måned {time}",
  "skills.schedule.hourly": "{hours, plural, one {Hver time} other {Hver #. time}}",
  "skills.schedule.hourlyFrom": "{hours, plural, one {Hver time fra {time}} other {Hver #. time fra {time}}}",
  "skills.schedule.within": "{schedule}, {days}, {from}–{to}",
  "skills.schedule.dayRange": "{first} til {last}",
  "skills.schedule.dailyLong": "Hver dag kl. {time}",
};

const portuguese: Readonly<Record<keyof typeof english, string>> = {
  "skills.schedule.weeklyLong": "Toda semana, {weekday} às {time}",
  "skills.schedule.monthly": "Dia {day, selectordinal, other {#}} de cada mês, {time}",
  "skills.schedule.hourly": "{hours, plural, one {A cada hora} other {A cada # horas}}",
  "skills.schedule.hourlyFrom":
    "{hours, plural, one {A cada hora a partir de {time}} other {A cada # horas a partir de {time}}}",
  "skills.schedule.within": "{schedule}, {days}, {from}–{to}",
  "skills.schedule.dayRange": "de {first} a {last}",
  "skills.schedule.dailyLong": "Todo dia às {time}",
};

/**
 * The keys are locale tags.
 */
export const SCHEDULE_MESSAGES = { en: english, "nb-NO": norwegian, "pt-BR": portuguese };
