/** What the cells of the partners' lists say, and in which tone. */
import type { ClienteJson, UsoClienteJson, UsoResponseJson } from "#schema/parceiro/parceiro_pb.js";
import { formataDinheiro, quantityText } from "@/core/format/numbers";
import { recordKinds } from "./shared/recordKinds";

export type Tone = "success" | "warning" | "danger" | "neutral";

export interface Cell {
  text: string;
  tone: Tone;
  hint: string;
}

const cell = (text: string, tone: Tone, hint: string): Cell => ({ text, tone, hint });
const percent = (value: number): string => `${quantityText(value, 1)}%`;

export const noteKinds = [
  { member: "nfe", label: "NF-e" },
  { member: "nfce", label: "NFC-e" },
  { member: "nfse", label: "NFS-e" },
  { member: "entradas", label: "Entradas" },
] as const;

export const overviewColumns = [
  ...noteKinds.map(({ label }) => label),
  "Canc.",
  "SPED",
  "XML",
  "Certificado",
  "Variação",
];

export function summaryCards(totais: ClienteJson): { label: string; value: string; note: string }[] {
  const { canceladas = 0, denegadas = 0 } = totais;
  return [
    ...noteKinds.map(({ member, label }) => ({
      label,
      value: quantityText(totais[member]?.quantidade ?? 0),
      note: formataDinheiro(totais[member]?.valor ?? 0),
    })),
    {
      label: "Canceladas",
      value: quantityText(canceladas + denegadas),
      note: denegadas > 0 ? `${denegadas} ${denegadas === 1 ? "denegada" : "denegadas"}` : "nenhuma denegada",
    },
  ];
}

const spedStates: Readonly<Record<string, Cell>> = {
  PENDENTE: cell("Pendente", "warning", "SPED Fiscal ainda não gerado pela empresa"),
  GERADO: cell("Gerado", "success", "SPED Fiscal pronto para baixar"),
  ENVIADO: cell("Enviado", "success", "SPED Fiscal enviado ao contador"),
  DISPENSADO: cell("Simples", "neutral", "Empresa do Simples, em geral dispensada do SPED Fiscal"),
};
const xmlStates: Readonly<Record<string, Cell>> = {
  PENDENTE: cell("Pendente", "warning", "XMLs do mês ainda não disponíveis"),
  GERADO: cell("Baixar", "warning", "XMLs do mês prontos para baixar"),
  ENVIADO: cell("Recebido", "success", "XMLs do mês já baixados ou enviados ao contador"),
  DISPENSADO: cell("Sem notas", "neutral", "Nenhum XML no mês"),
};

function certificateCell({ certificadoDias }: ClienteJson): Cell {
  if (certificadoDias === undefined) return cell("—", "neutral", "Sem certificado digital");
  if (certificadoDias < 0) return cell("Vencido", "danger", "Certificado digital vencido");
  return cell(
    `${certificadoDias}d`,
    certificadoDias < 30 ? "warning" : "success",
    "Dias até o certificado digital vencer",
  );
}

/** In the order of `overviewColumns`. */
export function overviewCells(cliente: ClienteJson): Cell[] {
  const { canceladas = 0, denegadas = 0, semMovimento, sped = "", xmlMes = "", semFaturamento, variacao = 0 } = cliente;
  const cancelled = denegadas > 0 ? "danger" : canceladas >= 5 ? "warning" : "success";
  return [
    ...noteKinds.map(({ member, label }) => {
      const { quantidade = 0 } = cliente[member] ?? {};
      return quantidade ? cell(quantityText(quantidade), "success", label) : cell("—", "neutral", label);
    }),
    semMovimento
      ? cell("—", "neutral", "Sem notas no período")
      : cell(quantityText(canceladas + denegadas), cancelled, "Canceladas e denegadas"),
    spedStates[sped] ?? cell("—", "neutral", "SPED Fiscal"),
    xmlStates[xmlMes] ?? cell("—", "neutral", "XMLs do mês"),
    certificateCell(cliente),
    semFaturamento
      ? cell("—", "neutral", "Sem faturamento para comparar")
      : cell(percent(variacao), Math.abs(variacao) >= 25 ? "warning" : "success", "Variação do faturamento"),
  ];
}

// --- Usage

interface UsageFilter {
  situacao: "todas" | "emUso";
  dias: 0 | 30;
}
export const allClients: UsageFilter = { situacao: "todas", dias: 0 };
const isSame = (a: UsageFilter, b: UsageFilter) => a.situacao === b.situacao && a.dias === b.dias;

export interface Chip {
  label: string;
  value: number;
  note: string;
  tone: "default" | "success" | "danger";
  active: boolean;
  title: string;
  /** The filter after a click. */
  next: UsageFilter;
}

export function usageChips(
  { clientes = 0, logins = 0, emUso = 0, semAcesso30Dias = 0 }: UsoResponseJson,
  filter: UsageFilter,
): Chip[] {
  const toggle = (pair: UsageFilter) => ({
    active: isSame(filter, pair),
    next: isSame(filter, pair) ? allClients : pair,
  });
  return [
    {
      label: "Clientes",
      value: clientes,
      note: `${logins} ${logins === 1 ? "acesso" : "acessos"} no período`,
      tone: "default",
      active: false,
      title: "Mostrar todos os clientes",
      next: allClients,
    },
    {
      label: "Em uso",
      value: emUso,
      note: `${percent(clientes ? (emUso / clientes) * 100 : 0)} dos clientes`,
      tone: "success",
      title: "Mostrar só os clientes em uso",
      ...toggle({ situacao: "emUso", dias: 0 }),
    },
    {
      label: "Sem acesso há 30+ dias",
      value: semAcesso30Dias,
      note: "Inclui quem nunca acessou",
      tone: semAcesso30Dias > 0 ? "danger" : "success",
      title: "Mostrar só quem está sem acesso há 30 dias ou mais",
      ...toggle({ situacao: "todas", dias: 30 }),
    },
  ];
}

export const passes = ({ emUso, diasSemAcesso = 0 }: UsoClienteJson, { situacao, dias }: UsageFilter): boolean =>
  (situacao === "todas" || Boolean(emUso)) && (dias === 0 || diasSemAcesso < 0 || diasSemAcesso >= dias);

export const usageColumns = [...recordKinds.map(({ rotulo }) => rotulo), "Acessos", "Sem acesso"];

/** In the order of `usageColumns`. */
export function usageCells({
  registros = {},
  logins = 0,
  diasSemAcesso = 0,
  tone,
  acessoHint = "",
}: UsoClienteJson): Cell[] {
  const counted = (count: number, hint: string) => cell(quantityText(count), count > 0 ? "success" : "danger", hint);
  return [
    ...recordKinds.map(({ codigo, rotulo }) =>
      counted(registros[codigo] ?? 0, `${rotulo}: registros criados no período`),
    ),
    counted(logins, "Acessos no período"),
    cell(diasSemAcesso < 0 ? "Nunca" : diasSemAcesso === 0 ? "Hoje" : `${diasSemAcesso}d`, tone as Tone, acessoHint),
  ];
}
