/** The names of days and months. Days begin with Sunday, as `Date` counts them. */
export const WEEKDAYS = ["Domingo", "Segunda", "Terça", "Quarta", "Quinta", "Sexta", "Sábado"];

/** "Segunda-feira" */
export const LONG_WEEKDAYS = WEEKDAYS.map((name, day) => (day % 6 ? `${name}-feira` : name));

/** "seg" */
export const SHORT_WEEKDAYS = WEEKDAYS.map((name) => name.slice(0, 3).toLowerCase());

export const MONTHS = [
  "Janeiro",
  "Fevereiro",
  "Março",
  "Abril",
  "Maio",
  "Junho",
  "Julho",
  "Agosto",
  "Setembro",
  "Outubro",
  "Novembro",
  "Dezembro",
];

/** "jan" */
export const SHORT_MONTHS = MONTHS.map((name) => name.slice(0, 3).toLowerCase());
