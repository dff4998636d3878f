/** What the NCM screen asks of outside sources. */
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import type { NcmService } from "./NcmService";

const members = [
  ["descricao", "descricao"],
  ["aliquotaFederal", "aliquotaFederal"],
  ["aliquotaFederalImportados", "aliquotaFederalImportados"],
  ["aliquotaEstadual", "aliquotaEstadual"],
  ["aliquotaMunicipal", "aliquotaMunicipal"],
  ["vigenciaInicio", "inicioVirgencia"],
  ["vigenciaFim", "fimVirgencia"],
] as const;

/** Fills the open record, and tells whether it did; the user looks at it and saves. */
export async function fillFromIbpt(service: NcmService): Promise<boolean> {
  const title = "Consulta IBPT";
  const { record } = service;
  const { codigo = "" } = record;
  const isOpen = () => service.record === record && record.codigo === codigo;
  const answer = await service.consultarIbpt(codigo).catch((failure: unknown) => {
    if (isOpen()) throw failure;
  });
  // Another code stands there by now.
  if (!isOpen()) return false;
  if (!answer) {
    void $alert({ title, icon: "warning", text: "Nenhum dado retornado pelo IBPT para este NCM" });
    return false;
  }
  for (const [from, to] of members) if (answer[from] != null) Object.assign(record, { [to]: answer[from] });
  const message = "Dados preenchidos pela consulta IBPT — verifique antes de salvar";
  $showMessage({ title, type: "success", message });
  return true;
}
export const notFilled = (reason: string) =>
  `Falha ao consultar IBPT: ${reason.replace(/\.$/, "")}. Você pode preencher as alíquotas manualmente.`;

const question =
  "A tabela padrão será atualizada pela nomenclatura vigente publicada pela Receita: códigos novos entram, códigos revogados são marcados e recebem a indicação de substituto. Continuar?";

export async function wantsUpdate(): Promise<boolean> {
  const options = { confirmButtonText: "Atualizar", cancelButtonText: "Cancelar", type: "info" as const };
  return agrees($confirm(question, "Atualizar tabela NCM", options));
}

export async function updateTable(service: NcmService): Promise<void> {
  const {
    ato = "",
    cadastrados = 0,
    descontinuados = 0,
    reativados = 0,
    atualizados = 0,
  } = await service.sincronizaTabelaOficial();
  const text = [
    ato,
    "",
    `Códigos cadastrados: ${cadastrados}`,
    `Marcados como descontinuados: ${descontinuados}`,
    `Reativados: ${reativados}`,
    `Vigências corrigidas: ${atualizados}`,
  ].join("\n");
  void $alert({ title: "Tabela NCM atualizada", icon: "success", text });
}
