/**
 * Debts follow the record, whose name anybody who sells may correct. If somebody is called otherwise than it began with, it may be
 * another person's by now: whoever gives credit hears of it. Another surname is no news.
 */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { foldWords } from "../../../src/core/format/text.ts";
import { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { creditRights } from "../titles/shared/firstCredit.ts";
import { hasBoughtOnCredit } from "../titles/shared/titles.ts";

const renamed = defineEvent({
  key: "cadastros.pessoa.outra",
  name: "Clientes a prazo com outro nome",
  description: "Um colega trocou por outro todo o nome de um cliente que compra a prazo",
  group: "vendas",
  permission: creditRights,
});

const wordsOf = (...names: (string | undefined)[]): string[] =>
  foldWords(names.join(" ")).match(/[\p{L}\p{N}]+/gu) ?? [];

/** The same first name, or a longer or shorter form. */
const isSameName = (one: string[], other: string[]): boolean =>
  one[0] === other[0] || one.every((word) => other.includes(word)) || other.every((word) => one.includes(word));

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !author.id || !before) return;
  const person = store.get(typeName, org, id)!.data as PersonJson;
  if (foldWords(person.name) === foldWords((before as PersonJson).name)) return;
  const company = new Context(store, { orgId: org });
  // Compared with the last one, two small steps would lead to any name.
  const first = (company.records(PersonSchema).versions(id).at(-1)?.data ?? before) as PersonJson;
  if (isSameName(wordsOf(first.name, first.name2), wordsOf(person.name))) return;
  const user = company.users.find(author.id);
  if (!user || creditRights.some((key) => new Context(store, { orgId: org, user }).can(key))) return;
  if (!Number(person.cliente?.limiteCredito ?? 0) && !hasBoughtOnCredit(company, id)) return;
  notify(company, {
    event: renamed,
    title: `${first.name}, que compra a prazo, agora se chama ${person.name}`,
    body: `Por ${user.name}. Confira se é a mesma pessoa: o que ela deve foi junto.`,
    actionUrl: `/pessoas?id=${id}`,
  });
});
