/**
 * Whoever pays a supplier looks into his record for the name, the key or the account. What somebody changes there who doesn't look after
 * payables stands in the word of the week, in his own words, if it has a number or an address; another name or document calls at once.
 */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent, mayHear } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { purchaseOrders } from "../purchasing/shared/orders.ts";
import { isSameName } from "./shared/spelling.ts";

const permission = "financeiro.contas_pagar.cria";
const event = defineEvent({
  key: "financeiro.fornecedor.pagamento",
  name: "Fornecedores cujo cadastro mudou",
  description: "Alguém que não cuida das contas a pagar mudou nome, documento ou observações de quem recebe da empresa",
  group: "financeiro",
  permission,
});

/** "Bom Jardim Doces" is still Bom Jardim. */
const isSomebodyElse = (was: PersonJson, now: PersonJson): boolean =>
  !isSameName(was.name, now.name) || (Boolean(was.cpfCnpj) && onlyCpfCnpj(was.cpfCnpj) !== onlyCpfCnpj(now.cpfCnpj));
/** Nobody can be paid by "Entregas só de manhã", "Pedido mínimo R$ 300,00" or "Férias até 20/03/2027". */
const HARMLESS = /R\$ ?\d{1,3}(?:\.\d{3})*(?:,\d\d)?(?![\d.])|\b[0-3]?\d\/[01]?\d(?:\/(?:20)?\d\d)?\b/g;
const saysWhere = (text: string): boolean =>
  /@|arroba|www\.|https?:/i.test(text) || text.replace(HARMLESS, "").replace(/\D/g, "").length >= 5;
const notesOf = ({ obs, customFields = {} }: PersonJson): string[] => [
  obs ?? "",
  ...Object.values(customFields).map(String),
];

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !before || !author.id) return;
  const [was, person] = [before as PersonJson, store.get(typeName, org, id)!.data as PersonJson];
  const known = notesOf(was);
  const notes = notesOf(person).filter((text) => !known.includes(text) && saysWhere(text));
  const isOther = isSomebodyElse(was, person);
  if (!isOther && !notes.length) return;
  const context = new Context(store, { orgId: org, user: new Context(store).users.find(author.id) });
  const { user } = context.caller;
  if (!user || mayHear(context, permission, user)) return;
  // Who had money to get, or has an order, will have some again.
  const isPaid =
    context.records(ContasSchema).exists({ match: { tipo: "pag", pessoaId: id } }) ||
    purchaseOrders(context).exists({ match: { vendorId: id } });
  if (!isPaid) return;
  const words = isOther
    ? [`${was.name} → ${person.name}`]
    : notes.map((text) => `${person.name}: "${text.slice(0, 200)}"`);
  countOfDay(context, event, {
    about: isOther ? "nomes" : "",
    names: words,
    titleOf: (count) =>
      `${user.name} mudou ${count === 1 ? `o cadastro de ${person.name}, que` : `${count} cadastros de quem`} recebe da empresa`,
    callsFrom: isOther ? 0 : Infinity,
    leastOfWeek: 1,
  });
});
