/** What the joint change of services holds and says. */
import { additionNotice } from "@/core/kit/records/bulkChange";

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

export const SERVICO = { one: "serviço", many: "serviços" };

export const newAlteracoes = (): Alteracoes => ({
  filtro: { ids: [] },
  tributacao: { id: null, nome: null },
  codigoServico: { id: null, nome: null },
  codigoServicoCodigo: "",
  cnaeCodigo: "",
});

/**
 * With silent set there is no notice at all; otherwise both counts go to the shared wording for
 * services.
 */
export const buildAddServicosFeedback = ({
  silent,
  ...counts
}: {
  adicionados: number;
  ignorados: number;
  silent?: boolean;
}) => (silent ? undefined : additionNotice(SERVICO, counts));

/** The changes in words, one line each. */
export function getResumoAlteracoes({
  tributacao,
  codigoServico,
  codigoServicoCodigo,
  cnaeCodigo,
}: Alteracoes): string[] {
  // A tax rule or service code counts as chosen by its id, the CNAE by its text. Unset ones give a
  // falsy entry that the filter drops. Code "12" with name "Reparo" reads "Código NFS-e: 12 -
  // Reparo"; without a code, only the name follows the colon.
  return [
    tributacao.id && `Tributação: ${tributacao.nome}`,
    cnaeCodigo && `CNAE: ${cnaeCodigo}`,
    codigoServico.id &&
      `Código NFS-e: ${codigoServicoCodigo ? `${codigoServicoCodigo} - ` : ""}${codigoServico.nome ?? ""}`,
  ].filter((line): line is string => Boolean(line));
}
