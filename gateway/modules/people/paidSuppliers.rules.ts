/**
 * Whoever pays a supplier looks into his record for the name, the key or the account. What somebody changes there who doesn't look after
 * payables stands in the word of the week while bills are open, in his own words; another name or document calls at once.
 */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { foldWords, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent, mayHear } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";

const permission = "financeiro.contas_pagar.cria";
const event = defineEvent({
  key: "financeiro.fornecedor.pagamento",
  name: "Fornecedores com contas em aberto que mudaram",
  description: "Alguém que não cuida das contas a pagar mudou nome, documento ou observações de quem está por receber",
  group: "financeiro",
  permission,
});

const nameOf = ({ name, cpfCnpj }: PersonJson): string => `${foldWords(name)} ${onlyCpfCnpj(cpfCnpj)}`;
const notesOf = ({ obs, customFields = {} }: PersonJson): string[] => [
  obs ?? "",
  ...Object.values(customFields).map(String),
];

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !before || !author.id) return;
  const [was, person] = [before as PersonJson, store.get(typeName, org, id)!.data as PersonJson];
  const known = notesOf(was);
  const notes = notesOf(person).filter((text) => !known.includes(text));
  const isOther = nameOf(was) !== nameOf(person);
  if (!isOther && !notes.length) return;
  const context = new Context(store, { orgId: org, user: new Context(store).users.find(author.id) });
  const { user } = context.caller;
  const owed = { tipo: "pag", situacao: "PENDENTE", pessoaId: id } as const;
  if (!user || mayHear(context, permission, user) || !context.records(ContasSchema).exists({ match: owed })) return;
  const words = isOther
    ? [`${was.name} → ${person.name}`]
    : notes.map((text) => `${person.name}: "${text.slice(0, 200)}"`);
  countOfDay(context, event, {
    about: isOther ? "nomes" : "",
    names: words,
    titleOf: (count) =>
      `${user.name} mudou ${count === 1 ? `o cadastro de ${person.name}, que tem` : `${count} cadastros de quem tem`} contas a receber da empresa`,
    isUsual: !isOther,
    ...(!isOther && { callsFrom: Infinity }),
    leastOfWeek: 1,
  });
});
