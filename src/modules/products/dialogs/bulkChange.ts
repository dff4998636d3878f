/** What the joint changes of products hold and say. */
import { countText, quantityText } from "@/core/format/numbers";
import { round } from "@/core/money/money";

type Percent = number | null;

interface Reprecificacao {
  recalcularPrecos: boolean;
  margemLucro: Percent;
  margemSobreVenda: Percent;
  reajusteCustoPercentual: Percent;
  margemCusto: Percent;
  margemComissao: Percent;
  margemOutrasDespesas: Percent;
  margemLucroAprazo: Percent;
  margemDescontoAtacado: Percent;
}

export interface Alteracoes {
  filtro: { ids: string[] };
  fabricante: { nome: string | null; id: string | null };
  categoria: { nome: string | null; id: string | null };
  impressora: { nome: string | null; id: string | null };
  unidade: string | null;
  situacao: string;
  fracionavel: boolean;
  naoFracionavel: boolean;
  reprecificacao: Reprecificacao;
}

export const getNullData = (): Alteracoes => ({
  filtro: { ids: [] },
  fabricante: { nome: null, id: null },
  categoria: { nome: null, id: null },
  impressora: { nome: null, id: null },
  unidade: null,
  situacao: "",
  fracionavel: false,
  naoFracionavel: false,
  reprecificacao: {
    recalcularPrecos: false,
    margemLucro: null,
    margemSobreVenda: null,
    reajusteCustoPercentual: null,
    margemCusto: null,
    margemComissao: null,
    margemOutrasDespesas: null,
    margemLucroAprazo: null,
    margemDescontoAtacado: null,
  },
});

const isSet = (value: unknown) => value != null && value !== "";

const margins = [
  ["Margem sobre o custo", "margemCusto"],
  ["Comissão", "margemComissao"],
  ["Outras despesas", "margemOutrasDespesas"],
  ["Acréscimo a prazo", "margemLucroAprazo"],
  ["Desconto atacado", "margemDescontoAtacado"],
] as const;

/** The changes in words, one line each. */
export function getResumoAlteracoes({
  fabricante,
  categoria,
  impressora,
  unidade,
  situacao,
  fracionavel,
  naoFracionavel,
  reprecificacao,
}: Alteracoes): string[] {
  const { margemLucro, margemSobreVenda, reajusteCustoPercentual, recalcularPrecos } = reprecificacao;
  return [
    fabricante.id && `Fabricante: ${fabricante.nome}`,
    categoria.id && `Categoria: ${categoria.nome}`,
    impressora.id && `Impressora de produção: ${impressora.nome}`,
    unidade && `Unidade: ${unidade}`,
    situacao && `Situação: ${situacao === "ATIVO" ? "Ativo" : "Inativo"}`,
    margemLucro
      ? `Margem de lucro: ${quantityText(margemLucro, 4)}%`
      : margemSobreVenda && `Margem sobre a venda: ${quantityText(margemSobreVenda, 4)}%`,
    reajusteCustoPercentual && `Reajuste no custo: ${quantityText(reajusteCustoPercentual, 4)}%`,
    ...margins.map(
      ([label, member]) => isSet(reprecificacao[member]) && `${label}: ${quantityText(reprecificacao[member], 4)}%`,
    ),
    recalcularPrecos && "Recalcular os preços de venda",
    fracionavel && "Tornar fracionável",
    naoFracionavel && "Tornar não fracionável",
  ].filter((line): line is string => Boolean(line));
}

/** What is sent is what the summary shows: a margin that is 0 there is none. */
export function pedidoDeAlteracao(changes: Alteracoes) {
  const { margemLucro, margemSobreVenda, reajusteCustoPercentual, recalcularPrecos, ...rest } = changes.reprecificacao;
  const percents = {
    ...rest,
    margemLucro: margemLucro || null,
    margemSobreVenda: margemLucro ? null : margemSobreVenda || null,
    reajusteCustoPercentual: reajusteCustoPercentual || null,
  };
  const given = Object.fromEntries(Object.entries(percents).filter(([, value]) => isSet(value))) as Record<
    string,
    number
  >;
  const named = ({ id, nome }: Alteracoes["fabricante"]) => ({ id: id ?? "", nome: nome ?? "" });
  return {
    ...changes,
    fabricante: named(changes.fabricante),
    categoria: named(changes.categoria),
    impressora: named(changes.impressora),
    unidade: changes.unidade ?? "",
    reprecificacao: { recalcularPrecos, ...given },
  };
}

const MOST_NAMED = 10;

/** What is to be told of products that refused a change; `refused` has their names and reasons. */
export function avisoSemAlteracao(changed = 0, refused: readonly string[] = []) {
  if (!refused.length) return undefined;
  const others = refused.length - MOST_NAMED;
  return {
    title: "Produtos sem alteração",
    message: `${countText(changed, "produto alterado", "produtos alterados")}. ${countText(refused.length, "ficou como estava", "ficaram como estavam")}:`,
    messageList: [
      ...refused.slice(0, MOST_NAMED),
      ...(others > 0 ? [`e mais ${countText(others, "produto", "produtos")}`] : []),
    ],
    type: "warning" as const,
  };
}

/** What is asked where a colleague has changed the same prices by as much. */
export const maisUmaVez = { title: "Preços já alterados", yes: "Alterar mais uma vez" };

/** Prices that were raised for a season come back with less than the same percentage: 30% off what rose by 30% leaves 91%. */
export function voltaDoAumento(percent: number | null): string {
  if (!percent || percent >= 0) return "";
  const undone = `Desfaz um aumento de ${quantityText((-100 * percent) / (100 + percent), 2)}%.`;
  // More decimals than anybody types are what it said before.
  const isTyped = percent === round(percent);
  const other = `Para desfazer um de ${quantityText(-percent)}%, informe ${quantityText((100 * percent) / (100 - percent), 4)}%.`;
  return isTyped ? `${undone} ${other}` : undone;
}
