/** What the screen of manifests does with the open one. */
import { ref } from "vue";
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import type { GetDefaultValuesResponseJson } from "#schema/mdfe/service_pb.js";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import { useConfigStore } from "@/core/stores/config";
import { NORMAL_EMISSION } from "../shared/manifestCodes";
import { type MdfeService, WAITING } from "./MdfeService";
import { useTripParts } from "./useTripParts";
import { useTripVehicles } from "./useTripVehicles";

/**
 * Null as long as the screen is not mounted, which is why most uses go through optional chaining.
 */
type Screen = InstanceType<typeof CrudScreen> | null;

/** The single messages of a failure, else its own. */
export function mensagensDoErro(failure: unknown): string[] {
  // A thrown null or undefined becomes an empty object here, so reading its members cannot fail.
  const { messageList = [], message } = (failure ?? {}) as Partial<ErrorRecord>;
  // Entries are plain strings or objects with a Message. Blank ones are dropped, and if none is
  // left the failure's own message is used.
  const listed = messageList.map((entry) => (typeof entry === "string" ? entry : entry.Message)).filter(Boolean);
  return listed.length ? listed : [message || String(failure)];
}

/**
 * The screen is passed as a function and asked anew at each use, because it may be null when the
 * flows are set up.
 */
export function useMdfe(service: MdfeService, screen: () => Screen, imprimir: (mdfe: MdfeJson) => Promise<unknown>) {
  // Filled when sending fails; emptied by a successful sending and by begin.
  const errosEnvio = ref<string[]>([]);
  const abaAtual = ref(0);
  /** One step with the open manifest at a time. */
  const work = useWork("", "notice");

  const notice = (title: string, type: "success" | "error" | "warning" | "info", message: string, more: object = {}) =>
    $showMessage({ title, type, message, ...more });
  const avisa = (title: string, text: string) => notice(title, "warning", text);
  // clearParts is kept back from what is returned to the screen, since begin calls it whenever
  // another manifest is opened.
  const { clearParts, ...parts } = useTripParts(service, avisa);

  // --- A new one

  let defaults: GetDefaultValuesResponseJson | undefined;
  // Empty strings and zeros from the server also give way to the fallbacks, so a modalidade of 0
  // becomes 1. Called without an argument it gives the values of a manifest begun before the
  // defaults came, which loadDefaults uses for its comparison.
  const firstValues = ({
    formaEmissao,
    tipoEmitente,
    modalidade,
    ufCarregamento,
    codigoUnidade,
    tipoTransportador,
  }: GetDefaultValuesResponseJson = {}) => ({
    formaEmissao: formaEmissao || NORMAL_EMISSION,
    tipoEmitente: tipoEmitente || undefined,
    modalidade: modalidade || 1,
    ufCarregamento: ufCarregamento || "",
    codigoUnidade: codigoUnidade || "01",
    tipoTransportador: tipoTransportador || 0,
  });
  /** Number of the new manifest that was begun before the defaults were loaded; -1: none. */
  let started = -1;

  /** Loads the defaults for a new manifest, taken from the last one. */
  async function loadDefaults(): Promise<void> {
    // Read before the request, because afterwards defaults is usually set.
    const isFirst = !defaults;
    // A failed request keeps the defaults known so far; the user is not told.
    defaults = await service.getDefaultValues().catch(() => defaults);
    // Goes on only after the first successful load, and only if the manifest begun without
    // defaults is still the open one and has not been stored. Opening another one raises opening,
    // so started no longer matches.
    if (!isFirst || !defaults || started !== opening.value || service.record.id) return;
    // The user began a manifest before the defaults came: fill in what he has not changed.
    const { record } = service;
    // A field that still equals its fallback counts as unchanged. With "" before and "SP" now, an
    // empty state becomes SP, while a chosen MG stays.
    const [before, now] = [firstValues(), firstValues(defaults)];
    await screen()?.formDetail.absorb(() => {
      for (const name of Object.keys(now) as (keyof typeof now)[])
        if (record[name] === before[name]) Object.assign(record, { [name]: now[name] });
    });
    // Only fills an empty state, so one that was already picked for the next place of loading is
    // kept.
    parts.novoCarregamento.uf ||= record.ufCarregamento ?? "";
  }

  /** Counts the manifests that were opened. */
  const opening = ref(0);
  // Id of the manifest that begin last saw; empty for one that is not stored yet.
  let openId = "";

  /** What was being typed, or went wrong, belongs to the manifest that was open before. */
  function begin() {
    // Has to change even when one new manifest follows another, where both ids are empty and could
    // not tell them apart.
    opening.value++;
    openId = service.record.id ?? "";
    errosEnvio.value = [];
    clearParts();
  }

  /** Not when the open manifest is only reloaded. */
  const onLoad = ({ id }: MdfeJson) => id !== openId && begin();
  const onSave = ({ id = "" }: MdfeJson) => {
    // Set before the saved manifest is loaded again: otherwise onLoad would see the new id as
    // another manifest and clear what is being typed.
    openId = id;
    // The manifest just saved may now be the last one, so the defaults are fetched again for the
    // next; nothing waits for them.
    void loadDefaults();
  };

  // Writes into the record that the service already holds, so that one must have been renewed
  // before this is called.
  function newRecord() {
    const { mdfeConfig } = useConfigStore().config?.dfe ?? {};
    Object.assign(service.record, {
      numero: 0,
      serie: mdfeConfig?.seriePadrao || 1,
      tipoAmbiente: mdfeConfig?.ambientePadrao === "h" ? "2" : "1",
      ...firstValues(defaults),
    });
    // Relies on the record having its produtoPredominante; without that object the assignment
    // would throw.
    service.record.produtoPredominante!.tipoCarga = "05";
    abaAtual.value = 0;
    begin();
    // Must come after begin, which raises opening. With the defaults already known there is
    // nothing to fill in later, hence -1.
    started = defaults ? -1 : opening.value;
  }

  // --- At the authority

  async function refresh() {
    const { id } = service.record;
    // A failed lookup counts as no record and leaves the form as it is. Several callers refresh
    // after a failure, and an error from here would hide the first one.
    const [record] = id ? await service.getRecordsByIds([id]).catch(() => []) : [];
    // The user may have opened another manifest during the request; its record must not receive
    // this answer.
    if (record && service.record.id === id) await screen()?.formDetail.absorb(() => service.mergeRecord(record));
  }

  async function send(): Promise<void> {
    // Remembered for the end of the method, when another manifest may be open.
    const { id } = service.record;
    const mdfe = await service.enviar();
    errosEnvio.value = [];
    // Runs before the notice, so the form already shows the new state when the user reads it.
    await refresh();
    if (mdfe.situacao === "AUTORIZADO") notice("Envio de MDFe", "success", "MDF-e autorizado com sucesso!");
    else
      notice(
        "Envio de MDFe",
        "info",
        "MDF-e emitido em contingência: o veículo pode sair com o DAMDFE. O sistema transmite o manifesto assim que a SEFAZ responder.",
      );
    // Prints only if the user has stayed on the manifest that was sent.
    if (service.record.id === id) await imprimir(mdfe);
  }
  /** A manifest that waits for its answer was not refused. */
  async function sendOrWait(): Promise<void> {
    try {
      await send();
    } catch (failure) {
      // Also after a failure, since the attempt can have changed the stored state, for example to
      // PENDENTE.
      await refresh();
      // Any other failure goes on to work.run, whose lost handler fills errosEnvio. The waiting
      // case ends here and leaves no errors behind.
      if ((failure as ErrorRecord).code !== WAITING) throw failure;
      notice("Envio de MDFe!", "info", getErrorMessage(failure));
    } finally {
      // Runs whether the manifest was sent, waits or was refused, because its row in the list may
      // have changed in each case.
      void screen()?.find();
    }
  }
  const enviar = () =>
    work.run(sendOrWait, {
      as: "enviar",
      title: "Envio de MDFe!",
      lost: (failure) => (errosEnvio.value = mensagensDoErro(failure)),
    });

  /** Rejects what the authority has refused. */
  async function cancelar(motivo: string): Promise<void> {
    try {
      await service.cancelar(motivo);
    } finally {
      // Runs on failure too, but the notice below does not: a refusal leaves the method and
      // reaches the caller.
      await refresh();
    }
    notice("Cancelamento de MDFe", "success", "MDF-e cancelado com sucesso");
    void screen()?.find();
  }

  async function close(): Promise<void> {
    const title = "Encerramento de MDFe";
    const { carregamentos = [], descarregamentos = [] } = service.record;
    // The trip starts at the first place of loading and ends at the last place of unloading;
    // either may be missing.
    const [start, end] = [carregamentos[0]?.municipio, descarregamentos.at(-1)?.municipio];
    const question = `A viagem terminou${end ? ` em ${end}` : ""} e a carga foi entregue? O encerramento não pode ser desfeito.`;
    // The extra button appears only if a start is known and differs from the end. From Santos to
    // Campinas it offers a return to Santos; from Santos to Santos it is left out, as spreading
    // false adds nothing.
    const answer = await $confirm(question, {
      title,
      confirmButtonText: "Encerrar",
      ...(start && start !== end && { extraButtonText: `O veículo voltou a ${start}` }),
      cancelButtonText: "Voltar",
      type: "info",
    }).catch(() => undefined);
    // Dismissing the question gives undefined and closes nothing. Only the extra button sets
    // voltou; the plain confirmation sends it as false.
    if (answer) await closeAt({ voltou: answer === "extra" });
  }
  /** Closes the open manifest where its trip ended. */
  async function closeAt(end: Parameters<typeof service.encerrar>[1]): Promise<void> {
    try {
      await service.encerrar(undefined, end);
      notice("Encerramento de MDFe", "success", "MDF-e encerrado com sucesso");
    } finally {
      // Follows a failed closing as well, so that the form and the list show the state as it is
      // stored.
      await refresh();
      void screen()?.find();
    }
  }
  const encerrar = () => work.run(close, { as: "encerrar", title: "Encerramento de MDFe" });

  // --- The next trip

  /** What belongs to the old trip; vehicle, crew and places of loading stay. */
  function limpaDadosDoClone() {
    Object.assign(service.record, {
      situacao: "DIGITADO",
      numero: 0,
      chave: "",
      protocolo: "",
      protocoloEncerramento: "",
      protocoloCancelamento: "",
      motivoCancelamento: "",
      xmlAutorizacao: "",
      xmlCancelamento: "",
      dataHoraEmissao: null,
      dataHoraAutorizacao: null,
      dataHoraEncerramento: null,
      dataHoraCancelamento: null,
      descarregamentos: [],
      rejeicoes: [],
      documentosSemCadastro: [],
      valorCarga: 0,
      pesoBrutoTotal: 0,
      informadoExternamente: false,
    });
  }

  /** Copies a manifest; from the list `id` names the selected row. */
  async function clonarMdfe(id = service.record.id) {
    if (!id) return;
    const options = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "info" as const };
    // Asked outside work.run, so no step is marked as running while the question is open.
    if (!(await agrees($confirm("Deseja mesmo clonar este MDF-e?", "Clonagem de MDF-e", options)))) return;
    const failed = (reason: string) => `MDF-e não foi clonado: ${reason}`;
    await work.run(() => clone(id), { title: "Falha ao clonar MDF-e!", failed });
  }
  async function clone(id: string): Promise<void> {
    // Fetched by id rather than taken from the list or the form, so unsaved changes of the open
    // manifest do not enter the copy.
    const [source] = await service.getRecordsByIds([id]);
    if (!source) throw new Error("Registro não encontrado");
    const form = screen()!;
    // If the user prefers to stay, the method ends quietly and nothing has been replaced yet.
    if (!(await form.formDetail.confirmLeaveIfPending())) return;
    // The form is brought to a new manifest first; the source put in afterwards would otherwise be
    // overwritten by the empty record.
    await form.newRecord();
    service.setRecord(source);
    service.cloneRecord();
    limpaDadosDoClone();
    abaAtual.value = 0;
    // Comes after cloneRecord so that openId is taken from the copy and not from the source. It
    // also raises opening once more, which keeps defaults that arrive late from being filled into
    // the clone.
    begin();
    service.noteVehicle();
    notice("MDF-e clonado", "success", "Informe a carga e o descarregamento desta viagem e salve.", { time: 6000 });
  }

  return {
    ...parts,
    ...useTripVehicles(service, avisa),
    errosEnvio,
    abaAtual,
    work,
    loadDefaults,
    opening,
    onLoad,
    onSave,
    newRecord,
    enviar,
    cancelar,
    closeAt,
    encerrar,
    refresh,
    clonarMdfe,
    limpaDadosDoClone,
    avisa,
  };
}

export type MdfeFlows = ReturnType<typeof useMdfe>;
