/** Hours of daily reports bring commissions: whoever has fewer of them by a colleague's change hears who has made it. */
import { RdoSchema, type RdoJson } from "#schema/rdo/rdo_pb.js";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { minutosTrabalhados } from "../../../src/modules/orders/shared/horas.ts";
import { asUser } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { usersOf } from "../people/shared/sellers.ts";

const lost = defineEvent({
  key: "vendas.rdo.horas",
  name: "Horas suas que um colega diminuiu",
  description: "Um colega tirou você, ou horas suas, de um relatório diário de obra",
  group: "vendas",
});

const claimed = defineEvent({
  key: "vendas.rdo.horas_assumidas",
  name: "Horas que alguém assumiu",
  description: "Quem, em um relatório diário de obra, pôs a si mesmo no lugar de quem não usa o sistema",
  group: "vendas",
  permission: COMMISSION_RIGHT,
});

function minutesOf({ equipe = [] }: RdoJson): Map<string, number> {
  // A person can have several rows in a report, whose minutes add up: 240 and 180 give 420. Rows
  // without a person's id are skipped, as nobody could be told.
  const minutes = new Map<string, number>();
  for (const row of equipe)
    if (row.pessoaId) minutes.set(row.pessoaId, (minutes.get(row.pessoaId) ?? 0) + minutosTrabalhados(row));
  return minutes;
}

followRecords((store, { typeName }, { org, id, author, before }) => {
  // Without an author there is nobody to name, and a new report has no earlier hours to lose.
  if (typeName !== RdoSchema.typeName || !author.id || !before) return;
  const context = asUser(store, org, author.id);
  if (!context) return;
  const { data, deletedAt } = store.get(typeName, org, id) ?? {};
  // A deleted report counts as one without crew, so everyone who had hours in it loses them.
  const [is, was] = [minutesOf(deletedAt || !data ? {} : (data as RdoJson)), minutesOf(before as RdoJson)];
  const usersOfAll = new Map([...is.keys(), ...was.keys()].map((person) => [person, usersOf(context, person)]));
  // Someone taken off the report counts as 0 minutes. Going from 480 to 420 is a loss, while more
  // or equal minutes are not.
  const losers = [...was].filter(([person, minutes]) => (is.get(person) ?? 0) < minutes).map(([person]) => person);
  const names = [`relatório ${(before as RdoJson).codigo}`];
  const titleOf = (count: number) =>
    count === 1 ? `Suas horas no ${names[0]} diminuíram` : `Suas horas em relatórios diminuíram ${count} vezes hoje`;
  // A person may have several users, and each of them hears of it, except the author of the
  // change.
  const heard = losers.flatMap((person) => usersOfAll.get(person)!).filter((id) => id !== author.id);
  if (heard.length) countOfDay(context, lost, { about: "", names, titleOf }, heard);
  // The author gains if a person linked to his own user has more minutes than before, including
  // one newly added.
  const gains = [...is].some(
    ([person, minutes]) => minutes > (was.get(person) ?? 0) && usersOfAll.get(person)!.includes(author.id),
  );
  // An author who is also the user of the last listed version goes on only if he gained hours.
  // Whoever holds the commission right causes no second notice at all.
  const isOwn = store.versions(typeName, org, id).at(-1)?.userId === author.id;
  if ((isOwn && !gains) || context.can(COMMISSION_RIGHT)) return;
  // The second notice is for losers without a user, whom the first one cannot reach; one such
  // person is enough.
  if (!losers.some((person) => !usersOfAll.get(person)!.length)) return;
  // The two cases carry different "about" values along with their own wording: taking over hours
  // and merely reducing them.
  const [about, what] = gains
    ? ["", "pôs a si mesmo no lugar de colegas"]
    : ["fewer", "diminuiu horas que um colega tinha anotado"];
  const ofDay = (count: number) =>
    `${context.user.name} ${what} em ${count === 1 ? "um relatório" : `${count} relatórios`}`;
  // Unlike the first notice, this one passes no list of recipients; its event names the commission
  // right as its permission.
  countOfDay(context, claimed, { about, names, titleOf: ofDay });
});
