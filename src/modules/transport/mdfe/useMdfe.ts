/** What the screen of manifests does with the open one. */
import { computed, reactive, ref, shallowRef } from "vue";
import type { MdfeJson, RodoviarioJson } from "#schema/mdfe/mdfe_pb.js";
import type { GetDefaultValuesResponseJson } from "#schema/mdfe/service_pb.js";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import { $confirm, $showMessage } from "@/core/dialogs";
import { toBase64 } from "@/core/format/files";
import { isValidCpf, onlyNumber } from "@/core/format/text";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import { useConfigStore } from "@/core/stores/config";
import { NORMAL_EMISSION, OTHER_COMPONENT } from "../shared/manifestCodes";
import { type MdfeService, WAITING } from "./MdfeService";

type Screen = InstanceType<typeof CrudScreen> | null;

export interface Vehicle extends RodoviarioJson {
  tipoRodadoDescricao: string;
  tipoCarroceriaDescricao: string;
}
export interface Owner {
  nome: string;
  cpfCnpj: string;
  ie: string;
  uf: string;
  rntrc: string;
  tipo: number;
  tipoDescricao: string;
}

export const descricaoOpcao = (options: readonly { value: unknown; text: string }[], code: unknown): string =>
  options.find(({ value }) => value === code)?.text ?? "";

/** The single messages of a failure, else its own. */
export function mensagensDoErro(failure: unknown): string[] {
  const { messageList = [], message } = (failure ?? {}) as Partial<ErrorRecord>;
  const listed = messageList.map((entry) => (typeof entry === "string" ? entry : entry.Message)).filter(Boolean);
  return listed.length ? listed : [message || String(failure)];
}

const copied = [
  "tracaoPlaca",
  "tracaoRenavam",
  "tracaoUf",
  "tracaoCodInternoVeiculo",
  "tracaoTipoCarroceria",
  "tracaoTipoRodado",
  "rntrc",
  "tracaoProprietarioCpfCnpj",
  "tracaoProprietarioNome",
  "tracaoProprietarioIe",
  "tracaoProprietarioUf",
  "tracaoProprietarioRntrc",
] as const;
const counted = ["tracaoTara", "tracaoCapacidadeKg", "tracaoCapacidadeM3", "tracaoProprietarioTipo"] as const;

export function useMdfe(service: MdfeService, screen: () => Screen, imprimir: (mdfe: MdfeJson) => Promise<unknown>) {
  const novoCondutor = reactive({ nome: "", cpf: "" });
  const novoCarregamento = reactive({ uf: "", municipio: "", municipioCodigo: "" });
  const novoComponente = reactive({ tipo: "", valor: 0, descricaoOutros: "" });
  const errosEnvio = ref<string[]>([]);
  const veiculosHistorico = shallowRef<Vehicle[]>([]);
  const historicoVeiculosCarregado = ref(false);
  const abaAtual = ref(0);
  const mostrarTelaCancelamento = ref(false);
  const mostraUploadXML = ref(false);
  const nomeArquivoXml = ref("");
  const conteudoUploadXml = ref("");
  /** What is being done with the open manifest; empty: nothing. */
  const busy = ref("");

  const notice = (title: string, type: "success" | "error" | "warning" | "info", message: string, more: object = {}) =>
    $showMessage({ title, type, message, ...more });
  const avisa = (title: string, text: string) => notice(title, "warning", text);
  const textOf = (failure: unknown) => getErrorMessage(failure, String(failure));

  // --- A new one

  let defaults: GetDefaultValuesResponseJson | undefined;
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
  /** The new manifest that was started without them; -1: none. */
  let started = -1;

  /** As the last manifest was; asked for before somebody starts a new one. */
  async function loadDefaults(): Promise<void> {
    const isFirst = !defaults;
    defaults = await service.getDefaultValues().catch(() => defaults);
    if (!isFirst || !defaults || started !== opening.value || service.record.id) return;
    // On a slow line somebody was quicker: what he has not chosen comes in now.
    const { record } = service;
    const [before, now] = [firstValues(), firstValues(defaults)];
    await screen()?.formDetail.absorb(() => {
      for (const name of Object.keys(now) as (keyof typeof now)[])
        if (record[name] === before[name]) Object.assign(record, { [name]: now[name] });
    });
    novoCarregamento.uf ||= record.ufCarregamento ?? "";
  }

  /** Counts the manifests that were opened. */
  const opening = ref(0);
  let openId = "";

  /** What was being typed, or went wrong, belongs to the manifest that was open before. */
  function begin() {
    opening.value++;
    openId = service.record.id ?? "";
    errosEnvio.value = [];
    Object.assign(novoCondutor, { nome: "", cpf: "" });
    Object.assign(novoCarregamento, { uf: service.record.ufCarregamento ?? "", municipio: "", municipioCodigo: "" });
    Object.assign(novoComponente, { tipo: "", valor: 0, descricaoOutros: "" });
  }

  /** The open one is also read again, while somebody types in it. */
  const onLoad = ({ id }: MdfeJson) => id !== openId && begin();
  const onSave = ({ id = "" }: MdfeJson) => {
    openId = id;
    void loadDefaults();
  };

  function newRecord() {
    const { mdfeConfig } = useConfigStore().config?.dfe ?? {};
    Object.assign(service.record, {
      numero: 0,
      serie: mdfeConfig?.seriePadrao || 1,
      tipoAmbiente: mdfeConfig?.ambientePadrao === "h" ? "2" : "1",
      ...firstValues(defaults),
    });
    service.record.produtoPredominante!.tipoCarga = "05";
    abaAtual.value = 0;
    begin();
    started = defaults ? -1 : opening.value;
  }

  // --- Lists inside

  function adicionaCondutor() {
    const cpf = onlyNumber(novoCondutor.cpf);
    if (!novoCondutor.nome || !cpf) return;
    const { condutores = [] } = service.record;
    if (!isValidCpf(cpf))
      return void avisa("CPF inválido", `O CPF ${cpf} não é válido. Confira os dígitos antes de adicionar o condutor.`);
    if (condutores.some((driver) => onlyNumber(driver.cpf) === cpf))
      return void avisa("Condutor duplicado", `O CPF ${cpf} já está informado neste MDF-e.`);
    service.record.condutores = [...condutores, { id: null as unknown as string, nome: novoCondutor.nome, cpf }];
    Object.assign(novoCondutor, { nome: "", cpf: "" });
  }

  function adicionaCarregamento() {
    const { uf, municipio, municipioCodigo } = novoCarregamento;
    if (!uf || !municipio) return;
    const { carregamentos = [] } = service.record;
    if (carregamentos.some((place) => place.uf === uf && place.municipio === municipio))
      return void avisa("Carregamento duplicado", `${municipio}/${uf} já está informado neste MDF-e.`);
    service.record.carregamentos = [
      ...carregamentos,
      { id: null as unknown as string, uf, municipio, municipioCodigo },
    ];
    service.record.ufCarregamento ||= uf;
    Object.assign(novoCarregamento, { municipio: "", municipioCodigo: "" });
  }

  function adicionaComponente() {
    const { tipo, valor, descricaoOutros } = novoComponente;
    if (!tipo || !Number(valor)) return;
    if (tipo === OTHER_COMPONENT && !descricaoOutros)
      return void avisa("Descrição obrigatória", 'Componente do tipo "Outros" precisa de descrição.');
    const { pagamento } = service.record;
    pagamento!.componentesPagamento = [
      ...(pagamento!.componentesPagamento ?? []),
      { id: null as unknown as string, tipo, valor, descricaoOutros },
    ];
    Object.assign(novoComponente, { tipo: "", valor: 0, descricaoOutros: "" });
  }

  // --- Vehicles

  /** Only a plate that somebody types is looked up; a cloned manifest keeps what it has. */
  async function digitaPlaca(plate: unknown) {
    const placa = String(plate ?? "").toUpperCase();
    service.record.rodoviario!.tracaoPlaca = placa;
    if (service.record.id || placa.length !== 7) return;
    try {
      await service.consultaPorPlaca();
    } catch (failure) {
      console.error("Falha ao consultar veículo pela placa", failure);
    }
  }

  async function carregaHistoricoVeiculos(): Promise<boolean> {
    if (historicoVeiculosCarregado.value) return true;
    try {
      const vehicles = await service.listaVeiculosDoHistorico();
      veiculosHistorico.value = vehicles.map((vehicle) => ({
        ...vehicle,
        tipoRodadoDescricao: descricaoOpcao(service.optionsTipoRodado, vehicle.tracaoTipoRodado),
        tipoCarroceriaDescricao: descricaoOpcao(service.optionsTipoCarroceria, vehicle.tracaoTipoCarroceria),
      }));
      historicoVeiculosCarregado.value = true;
      return true;
    } catch (failure) {
      avisa("Falha ao buscar veículos", `Não foi possível listar os veículos: ${textOf(failure)}`);
      return false;
    }
  }

  const proprietariosHistorico = computed<Owner[]>(() => {
    const owners = new Map<string, Owner>();
    for (const vehicle of veiculosHistorico.value) {
      const nome = vehicle.tracaoProprietarioNome?.trim() ?? "";
      const cpfCnpj = vehicle.tracaoProprietarioCpfCnpj?.trim() ?? "";
      const key = `${cpfCnpj} ${nome}`;
      if (!nome || owners.has(key)) continue;
      const tipo = vehicle.tracaoProprietarioTipo ?? 0;
      owners.set(key, {
        nome,
        cpfCnpj,
        ie: vehicle.tracaoProprietarioIe ?? "",
        uf: vehicle.tracaoProprietarioUf ?? "",
        rntrc: vehicle.tracaoProprietarioRntrc ?? "",
        tipo,
        tipoDescricao: descricaoOpcao(service.optionsTipoProprietario, tipo),
      });
    }
    return [...owners.values()];
  });

  function preencheVeiculo(vehicle?: RodoviarioJson | null) {
    if (!vehicle) return;
    Object.assign(
      service.record.rodoviario!,
      Object.fromEntries(copied.map((name) => [name, vehicle[name] ?? ""])),
      Object.fromEntries(counted.map((name) => [name, vehicle[name] ?? 0])),
    );
    service.noteVehicle();
  }

  // --- At the authority

  async function refresh() {
    const { id } = service.record;
    const [record] = id ? await service.getRecordsByIds([id]).catch(() => []) : [];
    if (record && service.record.id === id) await screen()?.formDetail.absorb(() => service.mergeRecord(record));
  }

  async function once(what: string, work: () => Promise<void>): Promise<void> {
    if (busy.value) return;
    busy.value = what;
    try {
      await work();
    } finally {
      busy.value = "";
    }
  }

  const enviar = () =>
    once("enviar", async () => {
      const { id } = service.record;
      try {
        const mdfe = await service.enviar();
        errosEnvio.value = [];
        await refresh();
        if (mdfe.situacao === "AUTORIZADO") notice("Envio de MDFe", "success", "MDF-e autorizado com sucesso!");
        else
          notice(
            "Envio de MDFe",
            "info",
            "MDF-e emitido em contingência: o veículo pode sair com o DAMDFE. O sistema transmite o manifesto assim que a SEFAZ responder.",
          );
        if (service.record.id === id) await imprimir(mdfe);
      } catch (failure) {
        await refresh();
        const isWaiting = (failure as ErrorRecord).code === WAITING;
        if (!isWaiting) errosEnvio.value = mensagensDoErro(failure);
        notice("Envio de MDFe!", isWaiting ? "info" : "error", (failure as Error).message || String(failure), {
          messageList: (failure as ErrorRecord).messageList,
        });
      }
      void screen()?.find();
    });

  async function cancelar(motivo: string): Promise<void> {
    const title = "Cancelamento de MDFe";
    try {
      await service.cancelar(motivo);
    } catch (failure) {
      notice(title, "error", textOf(failure));
      await refresh();
      throw failure;
    }
    notice(title, "success", "MDF-e cancelado com sucesso");
    mostrarTelaCancelamento.value = false;
    await refresh();
    void screen()?.find();
  }

  const encerrar = () =>
    once("encerrar", async () => {
      const title = "Encerramento de MDFe";
      const answer = await $confirm(
        "A viagem terminou e a carga foi entregue? O encerramento não pode ser desfeito.",
        title,
        { confirmButtonText: "Encerrar", cancelButtonText: "Voltar", type: "info" },
      ).catch(() => "cancel");
      if (answer !== "confirm") return;
      try {
        await service.encerrar();
        notice(title, "success", "MDF-e encerrado com sucesso");
      } catch (failure) {
        notice(title, "error", textOf(failure));
      }
      await refresh();
      void screen()?.find();
    });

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

  /** From the list it is the chosen row, not the manifest that was open last. */
  async function clonarMdfe(id = service.record.id) {
    if (!id) return;
    const answer = await $confirm("Deseja mesmo clonar este MDF-e?", "Clonagem de MDF-e", {
      confirmButtonText: "Sim",
      cancelButtonText: "Não",
      type: "info",
    }).catch(() => "cancel");
    if (answer !== "confirm") return;
    try {
      const [source] = await service.getRecordsByIds([id]);
      if (!source) throw new Error("Registro não encontrado");
      const form = screen()!;
      if (!(await form.formDetail.confirmLeaveIfPending())) return;
      await form.newRecord();
      service.setRecord(source);
      service.cloneRecord();
      limpaDadosDoClone();
      abaAtual.value = 0;
      begin();
      service.noteVehicle();
      notice("MDF-e clonado", "success", "Informe a carga e o descarregamento desta viagem e salve.", { time: 6000 });
    } catch (failure) {
      notice(
        "Falha ao clonar MDF-e!",
        "error",
        `MDF-e não foi clonado: ${(failure as Error).message || String(failure)}`,
      );
    }
  }

  // --- XML of other systems

  const resetUploadXml = () => void (nomeArquivoXml.value = conteudoUploadXml.value = "");

  async function selecionaArquivoXml(files: readonly File[]) {
    const [file] = files;
    if (!file) return resetUploadXml();
    nomeArquivoXml.value = file.name;
    try {
      conteudoUploadXml.value = (await toBase64(file)).split(";base64,").at(-1)!;
    } catch (failure) {
      resetUploadXml();
      notice("Falha ao ler arquivo", "error", textOf(failure));
    }
  }

  const importarXml = () =>
    once("importar", async () => {
      if (!conteudoUploadXml.value) return;
      try {
        await service.importaXml(conteudoUploadXml.value);
        mostraUploadXML.value = false;
        resetUploadXml();
        notice("XML importado!", "success", "MDF-e importado com sucesso!");
        void screen()?.find();
      } catch (failure) {
        notice("Falha ao importar XML", "error", textOf(failure));
      }
    });

  return {
    novoCondutor,
    novoCarregamento,
    novoComponente,
    errosEnvio,
    veiculosHistorico,
    historicoVeiculosCarregado,
    abaAtual,
    mostrarTelaCancelamento,
    mostraUploadXML,
    nomeArquivoXml,
    conteudoUploadXml,
    busy,
    loadDefaults,
    opening,
    onLoad,
    onSave,
    newRecord,
    adicionaCondutor,
    adicionaCarregamento,
    adicionaComponente,
    digitaPlaca,
    carregaHistoricoVeiculos,
    proprietariosHistorico,
    preencheVeiculo,
    enviar,
    cancelar,
    encerrar,
    refresh,
    clonarMdfe,
    limpaDadosDoClone,
    selecionaArquivoXml,
    importarXml,
    resetUploadXml,
    avisa,
  };
}
