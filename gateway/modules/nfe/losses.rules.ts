import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { sum } from "../../../src/core/money/money.ts";
import { isStanding } from "../../../src/modules/stock/shared/sources.ts";
import { between } from "../../core/filter.ts";
import { tellLosses } from "../stock/shared/losses.ts";

/** Branches of a company have the first digits of its CNPJ, and book what comes by their notes. */
const rootOf = (document = ""): string => onlyCpfCnpj(document).slice(0, 8);

/** A note without a sale moves its goods itself, and asks nobody who gets them: gifts, samples, repairs, returns to suppliers. */
tellLosses("Saídas por notas sem pagamento em 28 dias, pelo custo", (context, from, until) => {
  const moved = context.records(MovimentoEstoqueSchema).list({
    match: { origem: "NFE", tipo: "SAIDA" },
    conditions: between("createdAt", from, until),
    limit: 0,
  });
  const standing = moved.filter(isStanding);
  const notes = context.records(NfeSchema);
  const own = rootOf(context.orgs.find(context.orgId)?.cpfCnpj);
  const isBack = ({ chave }: NfeJson) =>
    Boolean(chave) &&
    notes.exists({ match: { "referencias[*].chave": chave, tipoOperacao: "e", situacao: ["AUTORIZADA", "ACEITA"] } });
  return [...Map.groupBy(standing, ({ origemId = "" }) => origemId)].map(([id, lines]) => {
    const note = notes.find(id) ?? {};
    const { origens = [], pagamentos = [], pessoa, userId } = note;
    const isOurs = own !== "" && rootOf(pessoa?.cpfCnpj) === own;
    const worth = lines.reduce((all, { quantidade = 0, custoUnitario = 0 }) => all + quantidade * custoUnitario, 0);
    const cost = origens.length || isOurs || isBack(note) ? 0 : worth - sum(pagamentos.map(({ valor }) => valor));
    return { userId: userId || lines[0]!.userId, cost: Math.max(0, cost) };
  });
});
