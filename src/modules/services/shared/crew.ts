/** The crew of a daily work report: what is wrong with a row, and how rows of another report join. For both sides. */
import type { RdoEquipeJson, RdoJson } from "#schema/rdo/rdo_pb.js";
import { minutosTrabalhados } from "../../orders/shared/horas.ts";
import { foldWords } from "../../../core/format/text.ts";

const DAY = 86_400_000;

/** Why the hours of a row cannot be counted on; empty when they can. */
export function erroDaLinha(row: RdoEquipeJson): string {
  const { pessoaNome = "", entrada, saida, horas50Minutos = 0, horas100Minutos = 0, noturnoMinutos = 0 } = row;
  const name = pessoaNome?.trim();
  if (!name) return "Informe o nome de cada colaborador.";
  if (!entrada || !saida) return `Informe a entrada e a saída de ${name}.`;
  const span = +new Date(saida) - +new Date(entrada);
  if (!(span > 0)) return `A saída de ${name} precisa ser depois da entrada.`;
  if (span > DAY) return `A saída de ${name} está mais de 24 horas depois da entrada.`;
  const worked = minutosTrabalhados(row);
  if (!worked) return `O intervalo de ${name} toma todo o tempo trabalhado.`;
  if (Number(horas50Minutos) + Number(horas100Minutos) > worked)
    return `As horas extras de ${name} passam do tempo trabalhado.`;
  return Number(noturnoMinutos) > worked ? `As horas noturnas de ${name} passam do tempo trabalhado.` : "";
}

/** Names are the same whatever their case, accents and blanks. */
export const mesmoNome = (name?: string | null): string => foldWords(name ?? "");

const isSamePerson = (a: RdoEquipeJson, b: RdoEquipeJson) =>
  a.pessoaId && b.pessoaId ? a.pessoaId === b.pessoaId : mesmoNome(a.pessoaNome) === mesmoNome(b.pessoaNome);

/** Groups of rows in which somebody has worked longer than the time they cover, such as a day that two colleagues wrote down. */
export function horasRepetidas<Row extends RdoEquipeJson>(rows: readonly Row[]): Row[][] {
  const spans: { rows: [Row, ...Row[]]; from: number; to: number; minutes: number }[] = [];
  for (const row of rows.toSorted((a, b) => +new Date(a.entrada ?? 0) - +new Date(b.entrada ?? 0))) {
    const minutes = minutosTrabalhados(row);
    if (!minutes) continue;
    const [from, to] = [+new Date(row.entrada!), +new Date(row.saida!)];
    const span = spans.find((other) => from < other.to && isSamePerson(other.rows[0], row));
    if (!span) {
      spans.push({ rows: [row], from, to, minutes });
      continue;
    }
    span.rows.push(row);
    span.to = Math.max(span.to, to);
    span.minutes += minutes;
  }
  return spans.filter(({ from, to, minutes }) => minutes > (to - from) / 60_000).map((span) => span.rows);
}

const isSameRow = (a: RdoEquipeJson, b: RdoEquipeJson) =>
  (Object.keys({ ...a, ...b }) as (keyof RdoEquipeJson)[]).every((key) => (a[key] || "") === (b[key] || ""));

const isSameWork = (a: RdoEquipeJson, b: RdoEquipeJson) => {
  const isApart = (first: RdoEquipeJson, then: RdoEquipeJson) =>
    Boolean(first.saida && then.entrada) && +new Date(first.saida!) <= +new Date(then.entrada!);
  return isSamePerson(a, b) && !isApart(a, b) && !isApart(b, a);
};

/** The crew as somebody saves it, with what colleagues did to the stored one since he opened it. */
export function equipeConjunta(
  gravada: readonly RdoEquipeJson[],
  aberta: readonly RdoEquipeJson[],
  enviada: readonly RdoEquipeJson[],
): RdoEquipeJson[] {
  const byId = (rows: readonly RdoEquipeJson[]) => new Map(rows.map((row) => [row.id, row]));
  const [stored, opened, sent] = [byId(gravada), byId(aberta), byId(enviada)];
  const own = enviada.flatMap((row) => {
    const before = row.id ? opened.get(row.id) : undefined;
    return before && isSameRow(row, before) ? (stored.get(row.id) ?? []) : row;
  });
  // A save whose answer was lost is repeated with rows that are stored by now.
  const added = gravada.filter(
    (row) => !opened.has(row.id) && !sent.has(row.id) && !own.some((other) => isSameWork(row, other)),
  );
  return [...own, ...added];
}

export const newRow = (): RdoEquipeJson =>
  ({
    id: "",
    pessoaId: "",
    pessoaNome: "",
    funcao: "",
    entrada: null,
    saida: null,
    intervaloMinutos: 0,
    horas50Minutos: 0,
    horas100Minutos: 0,
    noturnoMinutos: 0,
    observacao: "",
  }) as unknown as RdoEquipeJson;

/** The crew with those of an earlier report that it lacks; their hours are still to be told. */
export function comEquipeAnterior(
  equipe: readonly RdoEquipeJson[],
  anterior: readonly RdoEquipeJson[],
): RdoEquipeJson[] {
  const joined = [...equipe];
  for (const { pessoaId, pessoaNome, funcao } of anterior) {
    const isThere = joined.some((row) => (pessoaId && row.pessoaId === pessoaId) || row.pessoaNome === pessoaNome);
    if (!isThere) joined.push({ ...newRow(), pessoaId, pessoaNome, funcao });
  }
  return joined;
}

const joinTexts = (own?: string | null, further?: string | null): string => {
  const texts = [own, further].map((text) => text?.trim() ?? "").filter(Boolean);
  return texts[1] && texts[0].includes(texts[1]) ? texts[0] : texts.join("\n");
};

export function mesclaEquipe(
  equipe: readonly RdoEquipeJson[] = [],
  rascunho: readonly RdoEquipeJson[] = [],
): RdoEquipeJson[] {
  const merged = equipe.map((row) => ({ ...row }));
  for (const draft of rascunho) {
    const { horas50Minutos = 0, horas100Minutos = 0, noturnoMinutos = 0, intervaloMinutos = 0 } = draft;
    const minutes = { intervaloMinutos, horas50Minutos, horas100Minutos, noturnoMinutos };
    const row = merged.find(({ pessoaNome }) => mesmoNome(pessoaNome) === mesmoNome(draft.pessoaNome));
    if (!row) {
      merged.push({ ...draft, ...minutes });
      continue;
    }
    Object.assign(row, minutes, draft.entrada && { entrada: draft.entrada }, draft.saida && { saida: draft.saida });
    row.pessoaId ||= draft.pessoaId;
    row.funcao ||= draft.funcao;
    row.observacao = joinTexts(row.observacao, draft.observacao);
  }
  return merged;
}

/** Puts a draft into the report being edited. */
export function mesclaRelatorio(relatorio: RdoJson, rascunho: RdoJson): void {
  const { codigo, dataExecucao, situacaoServico } = rascunho;
  Object.assign(
    relatorio,
    codigo && { codigo },
    dataExecucao && { dataExecucao },
    situacaoServico && situacaoServico !== "SITUACAO_SERVICO_UNSPECIFIED" && { situacaoServico },
    {
      servicoRealizado: joinTexts(relatorio.servicoRealizado, rascunho.servicoRealizado),
      impedimentos: joinTexts(relatorio.impedimentos, rascunho.impedimentos),
      equipe: mesclaEquipe(relatorio.equipe, rascunho.equipe),
      fotos: [...(relatorio.fotos ?? []), ...(rascunho.fotos ?? [])],
    },
  );
}
