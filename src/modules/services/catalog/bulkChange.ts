/** What the joint change of services holds and says. */
import type { ServicoJson } from "#schema/servico/servico_pb.js";

interface Named {
  id: string | null;
  nome: string | null;
}
export interface Alteracoes {
  filtro: { ids: string[] };
  tributacao: Named;
  codigoServico: Named;
  codigoServicoCodigo: string;
  cnaeCodigo: string;
}
export interface Listed {
  id: string;
  codigo: string;
  nome: string;
}

export const newAlteracoes = (): Alteracoes => ({
  filtro: { ids: [] },
  tributacao: { id: null, nome: null },
  codigoServico: { id: null, nome: null },
  codigoServicoCodigo: "",
  cnaeCodigo: "",
});

type Given = Pick<ServicoJson, "id" | "codigo" | "nome"> | null | undefined;
const toRow = (item: Given): Listed | undefined => (item?.id ? { id: item.id, codigo: item.codigo ?? "", nome: item.nome || item.id } : undefined);

/** New services behind the known ones, each once. */
export function incluiServicos(known: readonly Listed[], items: readonly Given[]) {
  const rows = items.flatMap((item) => toRow(item) ?? []);
  const ids = new Set(known.map(({ id }) => id));
  const added = rows.filter(({ id }) => !ids.has(id) && ids.add(id));
  return { list: [...known, ...added], adicionados: added.length, ignorados: rows.length - added.length, totalRecebido: rows.length };
}

export const BULK_TITLE = "Alteração conjunta de serviços";

export function buildAddServicosFeedback({ adicionados, ignorados, silent }: { adicionados: number; ignorados: number; silent?: boolean }) {
  if (silent || (!adicionados && !ignorados)) return undefined;
  const s = (count: number) => (count > 1 ? "s" : "");
  const parts = [
    adicionados > 0 && `${adicionados} serviço${s(adicionados)} adicionado${s(adicionados)}`,
    ignorados > 0 && `${ignorados} ignorado${s(ignorados)} por já ${ignorados > 1 ? "estarem" : "estar"} na lista`,
  ];
  return { title: BULK_TITLE, type: ignorados && !adicionados ? ("warning" as const) : ("success" as const), message: parts.filter(Boolean).join(". ") };
}

/** The changes in words, one line each. */
export function getResumoAlteracoes({ tributacao, codigoServico, codigoServicoCodigo, cnaeCodigo }: Alteracoes): string[] {
  return [
    tributacao.id && `Tributação: ${tributacao.nome}`,
    cnaeCodigo && `CNAE: ${cnaeCodigo}`,
    codigoServico.id && `Código NFS-e: ${codigoServicoCodigo ? `${codigoServicoCodigo} - ` : ""}${codigoServico.nome ?? ""}`,
  ].filter((line): line is string => Boolean(line));
}
