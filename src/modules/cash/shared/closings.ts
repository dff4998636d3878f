import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { formataDinheiro, toNumber } from "../../../core/format/numbers.ts";
import { sum, toCents } from "../../../core/money/money.ts";

export const closingFields = {
  [OF]: "fechamentocaixa.FechamentoCaixa",
  numero: { caption: "Número", type: "number" },
  situacao: {
    caption: "Situação",
    options: [
      { value: "PENDENTE", label: "Pendente" },
      { value: "ACEITO", label: "Aceito" },
      { value: "REJEITADO", label: "Rejeitado" },
    ],
  },
  dataHoraFinal: { caption: "Fechado em", type: "date" },
  operadorNome: { caption: "Operador" },
  apurado: { caption: "Apurado", type: "currency" },
  informado: { caption: "Informado", type: "currency" },
  diferenca: { caption: "Diferença", type: "currency" },
  motivo: { caption: "Motivo da rejeição" },
  obs: { caption: "Observações" },
} satisfies Fields<FechamentoCaixaJson>;

/** What somebody still has to answer for: the shortage, without what was explained since. */
export const shortageOf = ({ diferenca, explicacoes = [] }: FechamentoCaixaJson): number =>
  Math.max(0, toCents(sum(explicacoes.map(({ valor }) => valor))) - toCents(diferenca)) / 100;

/** What a manager should know of a closing's cash before he decides. */
export const closingNotes = ({
  faltouNaAbertura,
  saidasDeOutros = [],
  explicacoes = [],
}: FechamentoCaixaJson): string[] => [
  ...(toNumber(faltouNaAbertura)
    ? [`Na abertura faltavam ${formataDinheiro(faltouNaAbertura)} do que tinha ficado na gaveta.`]
    : []),
  ...saidasDeOutros.map(
    ({ userName, valor, descricao }) =>
      `${userName} pagou ${formataDinheiro(valor)} com dinheiro desta gaveta: ${descricao}.`,
  ),
  ...explicacoes.map(
    ({ valor, descricao }) => `Explicado depois: ${formataDinheiro(Math.abs(toNumber(valor)))}, ${descricao}.`,
  ),
];
