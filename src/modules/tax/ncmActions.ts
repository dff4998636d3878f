/** What the NCM screen asks of outside sources. */
import { $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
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
  const alert = useAlertStore();
  const title = "Consulta IBPT";
  const { record } = service;
  const { codigo = "" } = record;
  const isOpen = () => service.record === record && record.codigo === codigo;
  try {
    const answer = await service.consultarIbpt(codigo);
    // Another code stands there by now.
    if (!isOpen()) return false;
    if (!answer) {
      alert.show({ title, type: "warning", message: "Nenhum dado retornado pelo IBPT para este NCM" });
      return false;
    }
    for (const [from, to] of members) if (answer[from] != null) Object.assign(record, { [to]: answer[from] });
    void $showMessage({
      title,
      type: "success",
      message: "Dados preenchidos pela consulta IBPT — verifique antes de salvar",
    });
    return true;
  } catch (error) {
    if (!isOpen()) return false;
    const message = `Falha ao consultar IBPT: ${getErrorMessage(error).replace(/\.$/, "")}. Você pode preencher as alíquotas manualmente.`;
    alert.show({ title, type: "error", message });
    return false;
  }
}

interface Screen {
  confirm: (message: string, title: string, options: object) => Promise<unknown>;
  busy: (is: boolean) => void;
  reload: () => unknown;
}

const question =
  "A tabela padrão será atualizada pela nomenclatura vigente publicada pela Receita: códigos novos entram, códigos revogados são marcados e recebem a indicação de substituto. Continuar?";

export async function updateTable(service: NcmService, { confirm, busy, reload }: Screen): Promise<void> {
  const options = { confirmButtonText: "Atualizar", cancelButtonText: "Cancelar", type: "info" };
  const answer = await confirm(question, "Atualizar tabela NCM", options).catch(() => "cancel");
  if (answer !== "confirm") return;
  const alert = useAlertStore();
  busy(true);
  try {
    const {
      ato = "",
      cadastrados = 0,
      descontinuados = 0,
      reativados = 0,
      atualizados = 0,
    } = await service.sincronizaTabelaOficial();
    const message = [
      ato,
      "",
      `Códigos cadastrados: ${cadastrados}`,
      `Marcados como descontinuados: ${descontinuados}`,
      `Reativados: ${reativados}`,
      `Vigências corrigidas: ${atualizados}`,
    ].join("\n");
    alert.show({ title: "Tabela NCM atualizada", type: "success", message });
    await reload();
  } catch (error) {
    alert.show({
      title: "Atualização da tabela NCM",
      type: "error",
      message: `Falha ao atualizar: ${getErrorMessage(error)}`,
    });
  } finally {
    busy(false);
  }
}
