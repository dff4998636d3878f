/**
 * Debts, and what was paid for open sales, follow the record, whose name anybody who sells may correct. If somebody is called
 * otherwise than it began with, it may be another person's by now: he hears of it, and so does whoever gives credit if he owes or
 * can't be reached. Another surname is no news, but stands in the word of the week for who buys on credit: his bills speak to him by it.
 */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { foldWords } from "../../../src/core/format/text.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { asUser, Context, isPortalAuthor } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { orders } from "../orders/shared/orders.ts";
import { creditRights } from "../titles/shared/firstCredit.ts";
import { hasBoughtOnCredit } from "../titles/shared/titles.ts";
import { isRegistering } from "./formerAddresses.rules.ts";
import { tellCustomer } from "./shared/customerNews.ts";
import { isSameName } from "./shared/spelling.ts";

const renamed = defineEvent({
  key: "cadastros.pessoa.outra",
  name: "Clientes com outro nome",
  description:
    "Um cliente trocou pelo portal todo o seu nome, ou um colega o de quem compra a prazo, ou já pagou e não tem contato",
  group: "vendas",
  permission: creditRights,
});

/** Whether somebody has paid for a sale that is still open. */
const hasPaidAhead = (context: Context, personId: string): boolean =>
  orders(context)
    .list({ match: { "pessoa.id": personId, situacao: "PENDENTE" } })
    .some(({ pagamentos }) => pagamentos?.some(isEffective));

function tellCorrected(context: Context, was = "", name = ""): void {
  const { name: by } = context.user;
  const titleOf = (count: number) =>
    count > 1 ? `${by} corrigiu ${count} nomes de quem compra a prazo` : `${by}: ${was} agora se chama ${name}`;
  const names = [`${was} → ${name}`];
  countOfDay(context, renamed, { about: "nomes", names, titleOf, callsFrom: Infinity, leastOfWeek: 1 });
}

followRecords((store, { typeName }, { org, id, author, before }) => {
  const isOwn = isPortalAuthor({ userId: author.id, userName: author.name });
  if (typeName !== PersonSchema.typeName || !(author.id || isOwn) || !before) return;
  const person = store.get(typeName, org, id)!.data as PersonJson;
  if (foldWords(person.name) === foldWords((before as PersonJson).name)) return;
  const company = new Context(store, { orgId: org });
  // Compared with the last one, two small steps would lead to any name.
  const first = (company.records(PersonSchema).versions(id).at(-1)?.data ?? before) as PersonJson;
  const isSame = isSameName([first.name, first.name2].join(" "), person.name);
  if (isOwn && !isSame)
    notify(company, {
      event: renamed,
      title: `${first.name} agora se chama ${person.name}`,
      body: "O cliente mudou o nome pelo portal. Confira se é a mesma pessoa, e se outra não se chama assim.",
      actionUrl: `/pessoas?id=${id}`,
    });
  const context = author.id ? asUser(store, org, author.id) : undefined;
  if (!context || creditRights.some((key) => context.can(key))) return;
  const isOnCredit = Number(person.cliente?.limiteCredito ?? 0) > 0 || hasBoughtOnCredit(company, id);
  if (isSame) {
    if (isOnCredit && first.name !== person.name) tellCorrected(context, first.name, person.name);
    return;
  }
  // Who has bought nothing loses nothing by it.
  if (!isOnCredit && !orders(company).exists({ match: { "pessoa.id": id } })) return;
  const isTold =
    !isRegistering(before, author.id) &&
    tellCustomer(context, id, (name) => ({
      subject: `Seu nome no cadastro de ${name} mudou`,
      // The new name could be any sentence.
      text: "O seu cadastro agora está em outro nome, com os pedidos e pagamentos em aberto.",
    }));
  if (!isOnCredit && (isTold || !hasPaidAhead(company, id))) return;
  notify(company, {
    event: renamed,
    title: `${first.name}, que ${isOnCredit ? "compra a prazo" : "já pagou por um pedido"}, agora se chama ${person.name}`,
    body: `Por ${context.user.name}. Confira se é a mesma pessoa: o que ela ${isOnCredit ? "deve" : "pagou"} foi junto.`,
    actionUrl: `/pessoas?id=${id}`,
  });
});
