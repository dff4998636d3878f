/**
 * Whoever pays a supplier looks into his record, and into the bill, for the name, the key or the account. What somebody changes there who
 * doesn't look after payables stands in the word of the week, in his own words, if it has a number or an address; another name or document
 * calls at once. Of whoever enters bills himself, those who know what the company spends read it once a week.
 */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { asUser, type Context } from "../../core/context.ts";
import { countOfDay, type DayCount } from "../../core/dayNotices.ts";
import { unpunctuated } from "../../core/filter.ts";
import { audienceOf, defineEvent, events } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { contactsIn, directs } from "../orders/shared/payees.ts";
import { purchaseOrders } from "../purchasing/shared/orders.ts";
import { isOtherCustomer } from "./shared/otherCustomer.ts";
import { isLongerOrShorter, isSameName } from "./shared/spelling.ts";

const [ENTERS, KNOWS] = ["financeiro.contas_pagar.cria", "financeiro.dre.consulta"] as const;
/** Who looks after the company's users. */
const TRUSTED = "sistema.usuario.altera";
const event = defineEvent({
  key: "financeiro.fornecedor.pagamento",
  name: "Fornecedores cujo cadastro mudou",
  description:
    "Um colega mudou nome, documento ou observações de quem recebe da empresa, ou escreveu numa conta onde pagar",
  group: "financeiro",
  permission: [ENTERS, KNOWS],
});

function tellPayers(context: Context, news: Omit<DayCount, "leastOfWeek">): void {
  const entersBills = context.can(ENTERS);
  if (entersBills && context.can(TRUSTED)) return;
  const readers = audienceOf(context, events.get(event)!, entersBills ? KNOWS : ENTERS).map(({ id }) => id!);
  countOfDay(context, event, { ...news, ...(entersBills && { callsFrom: Infinity }), leastOfWeek: 1 }, readers);
}

/** "Bom Jardim Doces" is still Bom Jardim. */
const isSomebodyElse = (was: PersonJson, now: PersonJson): boolean =>
  !isSameName(was.name, now.name) || (Boolean(was.cpfCnpj) && onlyCpfCnpj(was.cpfCnpj) !== onlyCpfCnpj(now.cpfCnpj));
/** Nobody can be paid by "Entregas só de manhã", "Pedido mínimo R$ 300,00" or "Férias até 20/03/2027". */
const HARMLESS = /R\$ ?\d{1,3}(?:\.\d{3})*(?:,\d\d)?(?![\d.])|\b[0-3]?\d\/[01]?\d(?:\/(?:20)?\d\d)?\b/g;
const saysWhere = (text: string): boolean =>
  /@|arroba|www\.|https?:/i.test(text) || text.replace(HARMLESS, "").replace(/\D/g, "").length >= 5;
const notesOf = ({ obs, customFields = {} }: Pick<PersonJson, "obs" | "customFields">): string[] => [
  obs ?? "",
  ...Object.values(customFields).map(String),
];

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !before || !author.id) return;
  const [was, person] = [before as PersonJson, store.get(typeName, org, id)!.data as PersonJson];
  const known = notesOf(was);
  const notes = notesOf(person).filter((text) => !known.includes(text) && saysWhere(text));
  const isOther = isSomebodyElse(was, person);
  // Many are paid by their phone or e-mail, and asked there.
  const [former, now] = [was, person].map(({ contacts: [first = {}] = [] }) => [first.phone, first.email]);
  const moved = former!.flatMap((one, place) =>
    one && unpunctuated(one) !== unpunctuated(now![place] ?? "") ? `${one} → ${now![place] || "nenhum"}` : [],
  );
  if (!isOther && !notes.length && !moved.length) return;
  const context = asUser(store, org, author.id);
  if (!context) return;
  // Who had money to get, or has an order, will have some again.
  const isPaid =
    context.records(ContasSchema).exists({ match: { tipo: "pag", pessoaId: id } }) ||
    purchaseOrders(context).exists({ match: { vendorId: id } });
  if (!isPaid) return;
  tellPayers(context, {
    about: isOther ? "nomes" : "",
    names: isOther
      ? [`${was.name} → ${person.name}`]
      : [
          ...moved.map((text) => `${person.name}: ${text}`),
          ...notes.map((text) => `${person.name}: "${text.slice(0, 200)}"`),
        ],
    titleOf: (count) =>
      `${context.user.name} mudou ${count === 1 ? `o cadastro de ${person.name}, que` : `${count} cadastros de quem`} recebe da empresa`,
    callsFrom: isOther ? 0 : Infinity,
  });
});

const textsOf = ({ descricao = "", ...bill }: ContasJson): string[] => [descricao, ...notesOf(bill)];
/** So many of his last bills tell where somebody is usually paid. */
const FORMER = 50;
const MOST_ALIKE = 500;

/** The supplier of this name whom the company knows, if the first bill of another record bears it: whoever pays takes one for the other. */
function twinOf(context: Context, { pessoaId = "", pessoaNome = "", origem }: ContasJson): PersonJson | undefined {
  const billsOf = (id: string) => ({ match: { tipo: "pag", pessoaId: id } });
  const bills = context.records(ContasSchema);
  // Who has signed a note is whom it names.
  if (!pessoaId || (origem && origem !== "ENTRADA") || bills.count(billsOf(pessoaId)) > 1) return undefined;
  const [main] = pessoaNome.trim().split(/\s+/);
  return context
    .records(PersonSchema)
    .list({ main, limit: MOST_ALIKE })
    .find(({ id = "", name }) => id !== pessoaId && isLongerOrShorter(name, pessoaNome) && bills.exists(billsOf(id)));
}

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== ContasSchema.typeName || !author.id) return;
  const bill = (store.get(typeName, org, id)?.data ?? {}) as ContasJson;
  const context = bill.tipo === "pag" ? asUser(store, org, author.id) : undefined;
  if (!context) return;
  const { pessoaId = "", pessoaNome = "" } = bill;
  const was: ContasJson = before ?? {};
  const known = textsOf(was);
  const texts = textsOf(bill).filter((text) => !known.includes(text) && directs(text));
  const isMoved = isOtherCustomer({ id: was.pessoaId, nome: was.pessoaNome }, { id: pessoaId, nome: pessoaNome });
  const formerName = isMoved ? was.pessoaNome : before ? "" : twinOf(context, bill)?.name;
  if (!texts.length && !formerName) return;
  const former = context.records(ContasSchema).list({
    match: { tipo: "pag", situacao: "QUITADO", ...(pessoaId ? { pessoaId } : { pessoaNome }) },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: FORMER,
  });
  const usual = unpunctuated(JSON.stringify([context.records(PersonSchema).find(pessoaId), former.map(textsOf)]));
  const names = [
    ...(formerName ? [`conta nº ${bill.numero}: ${formerName} → ${pessoaNome}, de outro cadastro`] : []),
    ...texts
      .filter((text) => !contactsIn(text).keys.every((key) => usual.includes(key)))
      .map((text) => `${pessoaNome || `conta nº ${bill.numero}`}: "${text.slice(0, 200)}"`),
  ];
  if (names.length)
    tellPayers(context, {
      about: "contas",
      names,
      titleOf: (count) => `${context.user.name} mudou onde se paga ${countText(count, "conta", "contas")}`,
      callsFrom: Infinity,
    });
});
