import { ref } from "vue";
import type { CodigoCancelamentoJson, NfseJson } from "#schema/nfse/nfse_pb.js";
import type { CodigoMotivoSubstituicaoJson } from "#schema/nfse/service_pb.js";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import type { DocumentSteps } from "@/core/crud/useDocument";
import { $confirm, $showMessage, $showReport } from "@/core/dialogs";
import { type ErrorRecord, getErrorMessage, orAsItStands } from "@/core/services/errors";
import { noteKinds } from "@/modules/nfe/shared/noteKinds";
import { nomeArquivoPorChave } from "@/modules/reports/shared/fileNames";
import { input, type ShownNfse } from "./shared/display";
import type { NfseService } from "./shared/NfseService";
import { situationLabel } from "./shared/situations";

type Screen = InstanceType<typeof CrudScreen> | null;

const EVERY = 5_000;
const FOR = 120_000;

/** Notes that pages of this browser follow: one is not followed twice. */
const followed = new Set<string>();

/** What is done with a note of services at the city hall, and told to the user. */
export function useNfse(service: NfseService, screen: () => Screen, steps: Pick<DocumentSteps, "settle">) {
  /** What is being done with the open note; empty: nothing. */
  const busy = ref("");
  const tell = (title: string, type: "success" | "error" | "info", message: string) =>
    $showMessage({ title, type, message });
  const isOpen = (id?: string) => Boolean(id) && service.record.id === id && screen()?.currentMode === "detail";

  /** The answered note on the page, as long as it is still the open one. What is being typed stays. */
  async function show(nfse?: NfseJson) {
    if (nfse && isOpen(nfse.id)) await screen()!.formDetail.absorb(() => service.take(nfse));
  }

  /** Brings record and list up to date. */
  async function refresh() {
    const { id } = service.record;
    if (isOpen(id)) {
      const [note] = await service.getRecordsByIds([id!]).catch(() => []);
      if (note && isOpen(id)) await screen()!.formDetail.absorb(() => service.mergeRecord(note));
    }
    void screen()?.formFind?.renew?.();
  }

  async function once(what: string, work: () => Promise<NfseJson | undefined>): Promise<NfseJson | undefined> {
    if (busy.value) return undefined;
    busy.value = what;
    try {
      return await work();
    } finally {
      busy.value = "";
    }
  }

  async function imprimir(notes: Pick<ShownNfse, "id" | "chaveAcesso" | "numero">[] = [service.record]) {
    const ids = notes.flatMap(({ id }) => id ?? []);
    if (!ids.length) return;
    try {
      const data = await service.imprimir(ids);
      const [first] = notes;
      const name = nomeArquivoPorChave(first!.chaveAcesso, noteKinds.nfse.file) || `NFSe ${first!.numero ?? ""}`.trim();
      $showReport(
        noteKinds.nfse.report,
        data,
        null,
        notes.length > 1 ? "DANFSe" : `NFS-e ${first!.numero ?? ""}`.trim(),
        null,
        name,
      );
    } catch (failure) {
      tell("Impressão de NFS-e", "error", getErrorMessage(failure));
    }
  }

  const EMISSION = "Autorização de NFS-e";

  /** Says how it ended, naming the note: something else may be open by then. */
  async function tellDecision(nfse: NfseJson) {
    const label = `NFS-e ${nfse.numero || (nfse.rps?.numeroRps ? `do RPS ${nfse.rps.numeroRps}` : "")}`.trim();
    const customer = nfse.tomador?.nome ? ` de ${nfse.tomador.nome}` : "";
    if (nfse.situacao === "SITUACAO_AUTORIZADA") {
      tell(EMISSION, "success", `${label}${customer} autorizada com sucesso`);
      if (isOpen(nfse.id)) await imprimir([nfse as ShownNfse]);
    } else
      tell(EMISSION, "error", `${label}${customer}: ${nfse.rejeicoes?.[0]?.mensagem || situationLabel(nfse.situacao)}`);
  }

  /** Asks for two minutes; after that the server goes on asking by itself. */
  async function acompanha(id: string) {
    if (followed.has(id)) return;
    followed.add(id);
    tell(
      EMISSION,
      "info",
      "A prefeitura ainda está processando a nota. Você pode continuar: o sistema avisa quando ela responder.",
    );
    try {
      for (const end = Date.now() + FOR; Date.now() < end;) {
        await new Promise((resolve) => setTimeout(resolve, EVERY));
        const nfse = await service.consultar(id).catch(() => undefined);
        if (!nfse || nfse.situacao === "SITUACAO_PROCESSANDO") continue;
        await show(nfse);
        await tellDecision(nfse);
        await refresh();
        return;
      }
    } finally {
      followed.delete(id);
    }
  }

  /** Only the answer may be lost: what became of the note, the server knows. One that never arrived is still open. */
  async function orAsFound(send: () => Promise<NfseJson | undefined>, id: string): Promise<NfseJson | undefined> {
    try {
      return await send();
    } catch (failure) {
      const { code, timeout } = failure as ErrorRecord;
      if (code !== "NO_RESPONSE" || timeout) throw failure;
      const nfse = await service.consultar(id).catch(() => undefined);
      if (nfse?.situacao === "SITUACAO_AUTORIZADA" || nfse?.situacao === "SITUACAO_PROCESSANDO") return nfse;
      throw failure;
    }
  }

  /** What was typed is stored first, so that a second press finds the same note. */
  const emitir = () =>
    once("emitir", async () => {
      if (!(await steps.settle())) return undefined;
      const { id = "" } = service.record;
      try {
        const nfse = await orAsFound(() => service.emitir(), id);
        await show(nfse);
        if (nfse?.situacao === "SITUACAO_PROCESSANDO") {
          void acompanha(id);
          return nfse;
        }
        if (nfse?.situacao !== "SITUACAO_AUTORIZADA") {
          await refresh();
          tell(EMISSION, "error", nfse?.rejeicoes?.[0]?.mensagem || `A nota está ${situationLabel(nfse?.situacao)}.`);
          return undefined;
        }
        tell(EMISSION, "success", "NFS-e autorizada com sucesso");
        if (isOpen(id)) await imprimir([nfse as ShownNfse]);
        await refresh();
        return nfse;
      } catch (failure) {
        if ((failure as ErrorRecord).timeout) {
          void acompanha(id);
          return undefined;
        }
        await refresh();
        tell(EMISSION, "error", getErrorMessage(failure));
        return undefined;
      }
    });

  const consultar = () =>
    once("consultar", async () => {
      try {
        const nfse = await service.consultar();
        if (!nfse) return undefined;
        await show(nfse);
        tell("Consulta de NFS-e", "success", "Consulta realizada com sucesso!");
        await refresh();
        return nfse;
      } catch (failure) {
        tell("Consulta de NFS-e", "error", getErrorMessage(failure));
        return undefined;
      }
    });

  /** A batch may hold several notes: the open one is meant. */
  const consultarLote = () =>
    once("lote", async () => {
      const { id } = service.record;
      try {
        const { nfse: list = [], mensagensErro = [] } = await service.consultarLote();
        const own = list.find((note) => note.id === id);
        if (!own) return undefined;
        await show(own);
        if (mensagensErro.length)
          tell("Consulta de Lote", "info", mensagensErro.map(({ mensagem }) => mensagem).join("\n"));
        else tell("Consulta de Lote", "success", "Consulta realizada com sucesso!");
        return own;
      } catch (failure) {
        tell("Consulta de Lote", "error", getErrorMessage(failure));
        return undefined;
      }
    });

  /** Cancelling and replacing are done once, however often they are asked for: a lost answer is simply fetched again. */
  const answered = <Answer>(ask: () => Promise<Answer>): Promise<Answer> => orAsItStands(ask, ask);

  async function cancelar(
    codigoCancelamento: CodigoCancelamentoJson,
    motivoCancelamento: string,
  ): Promise<NfseJson | undefined> {
    const { id, numero: known = "" } = service.record;
    try {
      const nfse = await answered(() => service.cancelar({ id, codigoCancelamento, motivoCancelamento }));
      const at = nfse?.cancelamento?.dataHora;
      const numero = nfse?.numero || known;
      tell(
        "Cancelamento de NFS-e",
        "success",
        at
          ? `NFS-e N ${numero} cancelada com sucesso em ${new Date(at).toLocaleString("pt-BR").replace(",", "")}`
          : `NFS-e N ${numero} cancelada com sucesso!`,
      );
      await show(nfse);
      await refresh();
      return nfse;
    } catch (failure) {
      tell("Cancelamento de NFS-e", "error", getErrorMessage(failure));
      return undefined;
    }
  }

  async function substituir(
    contents: ShownNfse,
    original: ShownNfse,
    codigoMotivo: CodigoMotivoSubstituicaoJson,
    descricaoMotivo: string,
  ): Promise<NfseJson | undefined> {
    const title = "Substituição de NFS-e";
    try {
      const novaNfse = JSON.parse(JSON.stringify(input(contents))) as NfseJson;
      const { nfseOriginal, nfseNova, mensagem } = await answered(() =>
        service.substituir({ nfseIdOriginal: original.id, novaNfse, codigoMotivo, descricaoMotivo }),
      );
      if (nfseNova?.situacao === "SITUACAO_PROCESSANDO") {
        tell(title, "info", mensagem || "A prefeitura ainda está processando a nova nota.");
        void acompanha(nfseNova.id!);
      } else
        tell(
          title,
          "success",
          `NFS-e Nº ${original.numero ?? ""} substituída com sucesso! Nova NFS-e Nº ${nfseNova?.numero ?? ""} gerada.`,
        );
      await show(nfseOriginal);
      await refresh();
      return nfseNova;
    } catch (failure) {
      tell(title, "error", getErrorMessage(failure));
      return undefined;
    }
  }

  async function clonar() {
    const { id } = service.record;
    const answer = await $confirm("Deseja mesmo clonar esta NFS-e?", "Clonagem de NFS-e", {
      confirmButtonText: "Sim",
      cancelButtonText: "Não",
      type: "info",
    }).catch(() => "cancel");
    if (answer !== "confirm" || !id || busy.value) return;
    busy.value = "clonar";
    service.loadingMessage = "Clonando NF, aguarde...";
    try {
      await service.clonar(id);
      tell("NFS-e", "success", "NFS-e clonada com sucesso!");
      await screen()?.reloadList();
    } catch (failure) {
      tell("Erro ao tentar clonar NFS-e", "error", getErrorMessage(failure));
    } finally {
      service.loadingMessage = "";
      busy.value = "";
    }
  }

  return { busy, emitir, consultar, consultarLote, cancelar, substituir, clonar, imprimir, refresh, acompanha };
}

export type NfseFlows = ReturnType<typeof useNfse>;
