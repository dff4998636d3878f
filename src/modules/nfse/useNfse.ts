import type { CodigoCancelamentoJson, NfseJson } from "#schema/nfse/nfse_pb.js";
import type { CodigoMotivoSubstituicaoJson } from "#schema/nfse/service_pb.js";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import type { DocumentSteps } from "@/core/crud/useDocument";
import { $alert, $confirm, $showMessage, $showReport } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { type ErrorRecord, orAsItStands } from "@/core/services/errors";
import { dayOf, dayText, today } from "@/core/money/days";
import { cloneDeep } from "@/core/services/records";
import { during } from "@/core/services/waitText";
import { serviceDebtNews } from "@/modules/nfe/shared/debtNews";
import { noteKinds } from "@/modules/nfe/shared/noteKinds";
import { tellDebts } from "@/modules/nfe/shared/tellDebts";
import { nomeArquivoPorChave } from "@/modules/reports/shared/fileNames";
import { input, type ShownNfse } from "./shared/display";
import type { NfseService } from "./shared/NfseService";
import { isLeftFromBefore } from "./shared/rules";
import { situationLabel } from "./shared/situations";

type Screen = InstanceType<typeof CrudScreen> | null;

const EVERY = 5_000;
const FOR = 120_000;

/** Notes that pages of this browser follow: one is not followed twice. */
const followed = new Set<string>();

/** What is done with a note of services at the city hall, and told to the user. */
export function useNfse(service: NfseService, screen: () => Screen, steps: Pick<DocumentSteps, "settle">) {
  /** One step with the open note at a time. */
  const work = useWork("", "notice");
  const printing = useWork("Impressão de NFS-e", "notice");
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

  async function imprimir(notes: Pick<ShownNfse, "id" | "chaveAcesso" | "numero">[] = [service.record]) {
    const ids = notes.flatMap(({ id }) => id ?? []);
    const [{ chaveAcesso, numero = "" } = {}] = notes;
    const title = notes.length > 1 ? "DANFSe" : `NFS-e ${numero}`.trim();
    const name = nomeArquivoPorChave(chaveAcesso, noteKinds.nfse.file) || `NFSe ${numero}`.trim();
    if (ids.length)
      await printing.run(async () =>
        $showReport(noteKinds.nfse.report, await service.imprimir(ids), null, title, null, name),
      );
  }

  const baixaXml = ({ id, chaveAcesso, numero }: ShownNfse) =>
    useWork("XML da NFS-e", "notice").run(async () => {
      const { url } = await service.downloadLinkXml(id!);
      const link = document.createElement("a");
      link.href = url;
      link.download = `nfse-${chaveAcesso || numero}.xml`;
      link.click();
    });

  const EMISSION = "Autorização de NFS-e";

  /** Says how it ended, naming the note: something else may be open by then. */
  async function tellDecision(nfse: NfseJson) {
    const label = `NFS-e ${nfse.numero || (nfse.rps?.numeroRps ? `do RPS ${nfse.rps.numeroRps}` : "")}`.trim();
    const customer = nfse.tomador?.nome ? ` de ${nfse.tomador.nome}` : "";
    if (nfse.situacao === "SITUACAO_AUTORIZADA") {
      tell(EMISSION, "success", `${label}${customer} autorizada com sucesso`);
      tellDebts(serviceDebtNews(nfse));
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

  /** Sends the note; if the answer is lost, reads from the server what became of it. */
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
  async function issue(): Promise<void> {
    const shown = cloneDeep(service.record);
    const { dataCompetencia } = shown;
    const isOtherYear = dataCompetencia && dayOf(dataCompetencia).slice(0, 4) !== today().slice(0, 4);
    if (isOtherYear || isLeftFromBefore(shown)) {
      const when = `${dayText(dayOf(dataCompetencia!))}, de outro ${isOtherYear ? "ano" : "mês"}`;
      const question = `A competência desta nota é ${when}. Emitir assim?`;
      const options = { confirmButtonText: "Emitir", cancelButtonText: "Voltar", type: "warning" as const };
      if (!(await agrees($confirm(question, EMISSION, options)))) return;
    }
    if (!(await steps.settle())) return;
    const { id = "" } = service.record;
    let nfse: NfseJson | undefined;
    try {
      nfse = await orAsFound(() => service.emitir(shown.id ? shown : service.record), id);
    } catch (failure) {
      if ((failure as ErrorRecord).timeout) return void acompanha(id);
      await refresh();
      throw failure;
    }
    await show(nfse);
    if (nfse?.situacao === "SITUACAO_PROCESSANDO") return void acompanha(id);
    if (nfse?.situacao === "SITUACAO_AUTORIZADA") {
      tell(EMISSION, "success", "NFS-e autorizada com sucesso");
      tellDebts(serviceDebtNews(nfse));
      if (isOpen(id)) await imprimir([nfse as ShownNfse]);
      return refresh();
    }
    await refresh();
    tell(EMISSION, "error", nfse?.rejeicoes?.[0]?.mensagem || `A nota está ${situationLabel(nfse?.situacao)}.`);
  }
  const emitir = () => work.run(issue, { as: "emitir", title: EMISSION });

  async function ask(): Promise<void> {
    const nfse = await service.consultar();
    if (!nfse) return;
    await show(nfse);
    tell("Consulta de NFS-e", "success", "Consulta realizada com sucesso!");
    await refresh();
  }
  const consultar = () => work.run(ask, { as: "consultar", title: "Consulta de NFS-e" });

  /** A batch may hold several notes: the open one is meant. */
  async function askBatch(): Promise<void> {
    const { id } = service.record;
    const { nfse: list = [], mensagensErro = [] } = await service.consultarLote();
    const own = list.find((note) => note.id === id);
    if (!own) return;
    await show(own);
    if (mensagensErro.length)
      tell("Consulta de Lote", "info", mensagensErro.map(({ mensagem }) => mensagem).join("\n"));
    else tell("Consulta de Lote", "success", "Consulta realizada com sucesso!");
  }
  const consultarLote = () => work.run(askBatch, { title: "Consulta de Lote" });

  /** Cancelling and replacing are idempotent: after a lost answer simply call again. */
  const answered = <Answer>(ask: () => Promise<Answer>): Promise<Answer> => orAsItStands(ask, ask);

  async function cancelar(codigoCancelamento: CodigoCancelamentoJson, motivoCancelamento: string): Promise<void> {
    const { id, numero: known = "" } = service.record;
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
    tellDebts(serviceDebtNews(nfse));
    await show(nfse);
    await refresh();
  }

  async function substituir(
    contents: ShownNfse,
    original: ShownNfse,
    codigoMotivo: CodigoMotivoSubstituicaoJson,
    descricaoMotivo: string,
  ): Promise<void> {
    const title = "Substituição de NFS-e";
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
    const news = serviceDebtNews(nfseNova);
    if (mensagem && nfseNova?.situacao === "SITUACAO_AUTORIZADA")
      await $alert({ title: "Confira também a venda", text: news || mensagem, icon: "warning" });
    else tellDebts(news);
    await show(nfseOriginal);
    await refresh();
  }

  async function clonar() {
    const { id } = service.record;
    const options = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "info" as const };
    if (!(await agrees($confirm("Deseja mesmo clonar esta NFS-e?", "Clonagem de NFS-e", options))) || !id) return;
    const copy = async () => {
      await service.clonar(id);
      tell("NFS-e", "success", "NFS-e clonada com sucesso!");
      await screen()?.reloadList();
    };
    await work.run(() => during(service, "Clonando NF, aguarde...", copy), { title: "Erro ao tentar clonar NFS-e" });
  }

  return {
    work,
    emitir,
    consultar,
    consultarLote,
    cancelar,
    substituir,
    clonar,
    imprimir,
    baixaXml,
    refresh,
    acompanha,
  };
}

export type NfseFlows = ReturnType<typeof useNfse>;
