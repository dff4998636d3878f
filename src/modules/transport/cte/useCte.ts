/** What is done with the open CT-e at the authority. */

import type CrudScreen from "@/core/crud/CrudScreen.vue";
import type { DocumentSteps } from "@/core/crud/useDocument";
import { useWaiting } from "@/core/crud/useWaiting";
import { $alert, $showMessage, $showReport } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { downloadFile } from "@/core/format/files";
import { cloneDeep } from "@/core/services/records";
import { noteKinds } from "@/modules/nfe/shared/noteKinds";
import { nomeArquivoPorChave } from "@/modules/reports/shared/fileNames";
import { STATE } from "../shared/ladingCodes";
import type { CteService, ShownCte } from "./CteService";

type Screen = InstanceType<typeof CrudScreen> | null;

export function useCte(service: CteService, screen: () => Screen, { settle }: Pick<DocumentSteps, "settle">) {
  const { report, file } = noteKinds.cte;
  /** One step with the open CT-e at a time. */
  const work = useWork("");
  const printing = useWork("Impressão de CT-e");
  const tell = (title: string, type: "success" | "info", message: string) => $showMessage({ title, type, message });

  /** As the server has it by now; what is being typed stays. */
  async function refresh() {
    const { id } = service.record;
    // A failed read counts as no record, so a refresh after a finished step does not turn that
    // step into an error.
    const [record] = id ? await service.getRecordsByIds([id]).catch(() => []) : [];
    // Another CT-e may have been opened during the wait. The id is compared again so that the
    // answer is not merged into the wrong one.
    if (record && service.record.id === id) await screen()?.formDetail.absorb(() => service.mergeRecord(record));
    void screen()?.formFind?.renew?.();
  }
  // Once a refresh merges a state other than pending, this condition turns false by itself.
  useWaiting(() => service.record.situacao === STATE.pending, refresh);

  async function imprime({ id, chave, numero }: ShownCte = service.record) {
    const title = `CT-e ${numero || ""}`.trim();
    // Without a name from the key the number serves, and without a number the word for a draft:
    // numero 0 gives "CTe rascunho" under the title "CT-e".
    const name = nomeArquivoPorChave(chave, file) || `CTe ${numero || "rascunho"}`;
    if (id) await printing.run(async () => $showReport(report, await service.imprimir(id), null, title, null, name));
  }

  /** What was typed is stored first: the CT-e on the screen is the one that goes out. */
  async function issue(): Promise<void> {
    // A deep copy taken before settle, so emitir gets what the user saw when asking, even if the
    // record changes while it is being stored.
    const seen = cloneDeep(service.record);
    if (!(await settle())) return;
    const { id } = service.record;
    const { cte: issued, mensagem = "" } = await service.emitir(seen);
    const isWaiting = issued?.situacao === STATE.pending;
    tell("Emissão de CT-e", isWaiting ? "info" : "success", mensagem || "CT-e autorizado com sucesso!");
    await refresh();
    // imprime prints the record that is open at that moment, so the id must still be the one that
    // was issued.
    if (issued?.situacao === STATE.authorised && service.record.id === id) await imprime();
  }
  const emitir = () => work.run(issue, { as: "emitir", title: "CT-e não emitido", lost: refresh });

  // Runs outside of work: a failure goes straight to the caller, and then neither the refresh nor
  // the message happens.
  async function cancelar(motivo: string): Promise<void> {
    const { mensagem } = await service.cancelar(motivo);
    await refresh();
    tell("Cancelamento de CT-e", "success", mensagem || "CT-e cancelado com sucesso!");
  }

  async function corrigir(correcao: string): Promise<void> {
    const { mensagem = "" } = await service.corrigir(correcao);
    tell("Correção de CT-e", "success", mensagem);
    await refresh();
  }

  async function askProtocol(): Promise<void> {
    const { protocolo, situacao, mensagem } = await service.consultaProtocolo();
    await refresh();
    // Empty parts drop out before joining, so protocol 123 without a state or message reads
    // "Protocolo 123" with no stray dots.
    const known = [situacao, protocolo && `Protocolo ${protocolo}`, mensagem].filter(Boolean).join(". ");
    tell("Consulta de protocolo", "info", known);
  }
  const consulta = () => work.run(askProtocol, { title: "Consulta de protocolo", lost: refresh });

  function baixaXml() {
    // The XML is taken from the record in memory. No request is made, so it is as recent as the
    // last load or refresh.
    const { xmlAutorizacao, chave, id } = service.record;
    if (!xmlAutorizacao)
      return void $alert({ title: "Download XML", icon: "warning", text: "XML autorizado não disponível." });
    downloadFile(new Blob([xmlAutorizacao], { type: "application/xml" }), `CTe-${chave || id}.xml`);
  }

  async function statusSefaz() {
    const { ufInicio, ambiente } = service.record;
    if (!ufInicio) {
      const text = "Informe a UF de início do transporte para consultar o status.";
      return void $alert({ title: "Status SEFAZ", icon: "warning", text });
    }
    // Has a useWork of its own, so asking for the status does not occupy the one that guards steps
    // with the open CT-e.
    await useWork("Consulta status SEFAZ").run(async () => {
      const { status = "", mensagem = "" } = await service.getWsStatus(ufInicio, ambiente || 1);
      void $alert({ title: "Status SEFAZ", icon: "info", text: `Status ${status}: ${mensagem}`.trim() });
    });
  }

  return { work, refresh, emitir, cancelar, corrigir, consulta, imprime, baixaXml, statusSefaz };
}

export type CteFlows = ReturnType<typeof useCte>;
