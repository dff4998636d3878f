/** A discount rule in five short lines, as the form shows it beside the fields. */
import type { DescontoJson } from "#schema/desconto/desconto_pb.js";
import { formatDatetime } from "../../core/format/dates.ts";
import { formataDinheiro } from "../../core/format/numbers.ts";

/**
 * Monday comes first and the weekend last. `days` names the days in this order and takes the first
 * five entries as the working days, so moving an entry changes both.
 */
export const weekdays = [
  { flag: "diaSemanaSegunda", name: "segunda" },
  { flag: "diaSemanaTerca", name: "terça" },
  { flag: "diaSemanaQuarta", name: "quarta" },
  { flag: "diaSemanaQuinta", name: "quinta" },
  { flag: "diaSemanaSexta", name: "sexta" },
  { flag: "diaSemanaSabado", name: "sábado" },
  { flag: "diaSemanaDomingo", name: "domingo" },
] as const satisfies { flag: keyof DescontoJson; name: string }[];

interface SummaryState {
  /** The rule has no validity period. */
  permanente: boolean;
  /**
   * Price tables by id, from which `forWhom` takes the names to show.
   */
  tabelas: readonly { value: string; text: string }[];
}

interface SummaryLine {
  caption: string;
  value: string;
}

const day = (value: string) => formatDatetime(value, "DD/MM/YYYY");

function forWhom(
  { grupoNome, grupoId, tipoGrupo, valorVendaMaiorQue, tabelasPreco = [], somentePrimeiraCompra }: DescontoJson,
  { tabelas }: SummaryState,
): string {
  // An id that is not among the tables stands for itself: t1 and t9 become "Atacado, t9" when only
  // t1 is known.
  const names = tabelasPreco.map((id) => tabelas.find(({ value }) => value === id)?.text ?? id);
  // A condition that does not apply leaves a falsy value here, which the filter below drops. If
  // none applies the joined text is empty and the rule is for any sale.
  const pieces = [
    grupoId && tipoGrupo !== "TIPO_GRUPO_NENHUM" && `Grupo ${grupoNome}`,
    Number(valorVendaMaiorQue ?? 0) > 0 && `a partir de ${formataDinheiro(valorVendaMaiorQue)}`,
    names.length > 0 && `tabela ${names.join(", ")}`,
    somentePrimeiraCompra && "primeira compra",
  ];
  return pieces.filter(Boolean).join(", ") || "Qualquer venda";
}

function whatItems({ itens = [], todosOsItens }: DescontoJson): string {
  // Exceptions stand in the same list as the included items, so they are counted apart: four
  // entries with one exception read "3 item(ns) ou categoria(s), 1 exceção(ões)".
  const exceptions = itens.filter(({ excecao }) => excecao).length;
  if (todosOsItens) return `Todos os itens${exceptions ? `, exceto ${exceptions}` : ""}`;
  return `${itens.length - exceptions} item(ns) ou categoria(s)${exceptions ? `, ${exceptions} exceção(ões)` : ""}`;
}

function validity({ validadeAPartir, validadeAte }: DescontoJson, { permanente }: SummaryState): string {
  if (permanente) return "Permanente";
  // A missing start is left out, while a missing end is spelled out: with neither date the text is
  // just "sem fim".
  return [validadeAPartir && `de ${day(validadeAPartir)}`, validadeAte ? `até ${day(validadeAte)}` : "sem fim"]
    .filter(Boolean)
    .join(" ");
}

function days(record: DescontoJson): string {
  const ticked = weekdays.filter(({ flag }) => record[flag]);
  // No day ticked reads the same as all seven.
  if (!ticked.length || ticked.length === weekdays.length) return "todos os dias";
  // Five days are not enough, they must be the first five. Monday to Thursday with Sunday also
  // makes five, but the last differs from `weekdays[4]`, so the days are named.
  if (ticked.length === 5 && ticked.every((entry, index) => entry === weekdays[index])) return "dias úteis";
  return ticked.map(({ name }) => name).join(", ");
}

/**
 * One bound is enough to show hours, and the other is filled in: a start of 08:00 gives "08:00 às
 * 24:00". The comma is part of the text because it is appended straight after the days.
 */
const hours = ({ horaInicio, horaFim }: DescontoJson) =>
  horaInicio || horaFim ? `, ${horaInicio || "00:00"} às ${horaFim || "24:00"}` : "";

const channels = ({ canais = [] }: DescontoJson) =>
  canais.length !== 1 ? "Todos" : canais[0] === "CANAL_VENDA_LOJA_VIRTUAL" ? "Loja virtual" : "Loja física";

/**
 * The coupon is read only when the type is a coupon, so a code left on another type of rule is not
 * shown. An empty code gives "(sem código)", a missing priority 0.
 */
export const ruleSummary = (record: DescontoJson, state: SummaryState): SummaryLine[] => [
  { caption: "Para", value: forWhom(record, state) },
  { caption: "Itens", value: whatItems(record) },
  { caption: "Quando", value: `${validity(record, state)}, ${days(record)}${hours(record)}` },
  { caption: "Canais", value: channels(record) },
  {
    caption: "Aplicação",
    value: `${record.tipo === "TIPO_DESCONTO_CUPOM" ? `Cupom ${record.coupon?.code || "(sem código)"}` : "Automática"}, prioridade ${record.prioridade ?? 0}`,
  },
];
