/** The way of the glasses from the sale to the pick-up: what the buttons of each stage do. */
import { computed, reactive, ref } from "vue";
import type { OticaLaboratorioJson, OticaOcorrenciaJson, OticaParJson } from "#schema/pedido/optics_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { formatDatetime } from "@/core/format/dates";
import { formataDinheiro } from "@/core/format/numbers";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import { cloneDeep } from "@/core/services/records";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { mayOnNotes, mostraEmissaoNf } from "@/modules/orders/shared/noteIssue";
import { pedidoDeCobranca } from "./charge";
import { aplicaRetrabalho, etapaRetrabalho } from "./rework";
import { isEmptyPart, tituloPar } from "./shared/block";
import { type AcaoOtica, acoesEtapaOtica, resultadoConferencia, validaOtica } from "./shared/formula";
import { changedParts, withParts } from "@/modules/orders/shared/parts";
import { validadeReceita } from "./validity";

export interface AndamentoHost {
  service: PedidoService;
  /** The form's own save; it tells by itself why it refuses, and rejects. */
  save: () => unknown;
  /** Reads the document again, and tells by itself when it cannot; nobody has to wait for it. */
  reload: () => unknown;
  /** An entry of the form's options menu. */
  command: (id: string) => unknown;
  /** Opens the notice to the customer with this text. */
  avisar: (event: string) => void;
}

export const rotulosAcoes: Record<AcaoOtica, { text: string; icon: string }> = {
  enviarLaboratorio: { text: "Enviar ao laboratório", icon: "ri-truck-line" },
  montarNaLoja: { text: "Montar na loja", icon: "ri-tools-line" },
  imprimirOs: { text: "Imprimir OS", icon: "ri-printer-line" },
  receber: { text: "Receber do laboratório", icon: "ri-inbox-archive-line" },
  dadosLaboratorio: { text: "Laboratório e prazos", icon: "ri-calendar-event-line" },
  avisarNovoPrazo: { text: "Avisar novo prazo", icon: "ri-notification-3-line" },
  marcarPronto: { text: "Marcar como pronto", icon: "ri-check-line" },
  entregar: { text: "Entregar", icon: "ri-hand-heart-line" },
  avisarPronto: { text: "Avisar que está pronto", icon: "ri-notification-3-line" },
  emitirNota: { text: "Emitir nota fiscal", icon: "ri-bill-line" },
  imprimirTermo: { text: "Imprimir termo de garantia", icon: "ri-shield-check-line" },
  retrabalho: { text: "Abrir retrabalho", icon: "ri-restart-line" },
};

export interface EstadoConferencia {
  tom: "success" | "warning" | "danger";
  texto: string;
}

/** How far the check of a pair is. */
export function estadoConferencia(
  otica: Parameters<typeof resultadoConferencia>[0],
  par: OticaParJson,
): EstadoConferencia {
  const { conferido, divergencias } = resultadoConferencia(otica, par);
  if (divergencias.length)
    return { tom: "danger", texto: conferido ? "Conferido com divergência" : "Medidas com divergência" };
  if (conferido) return { tom: "success", texto: "Conferido" };
  return {
    tom: "warning",
    texto:
      isEmptyPart(par.conferencia?.od) && isEmptyPart(par.conferencia?.oe)
        ? "Sem conferência"
        : "Conferência não registrada",
  };
}

export interface DadosLaboratorio {
  pares: { id: string; laboratorio: OticaLaboratorioJson }[];
  previsaoEntrega: string | null;
}

export interface Retrabalho {
  ocorrencia: OticaOcorrenciaJson;
  avisarCliente: boolean;
  cobrarCliente: boolean;
}

const none = null as unknown as undefined;
export const agrees = (question: Promise<unknown>) =>
  question.then(
    (answer) => answer === "confirm",
    () => false,
  );

export function useAndamento({ service, save, reload, command, avisar }: AndamentoHost) {
  const laboratorio = reactive({ aberto: false, salvando: false, modo: "enviar" });
  const retrabalho = reactive({ aberto: false, salvando: false, parId: "", descricao: "" });
  const ocupado = ref(false);
  const order = computed(() => service.record);
  const etapa = computed(() => order.value.acompanhamento?.code ?? "");
  const podeGerarNota = computed(
    () => order.value.situacao === "FECHADO" && mayOnNotes("cria") && mostraEmissaoNf(order.value),
  );
  const acoes = computed(() => acoesEtapaOtica(etapa.value, { podeGerarNota: podeGerarNota.value }));

  const done = (message: string) => $showMessage({ message, type: "success" });
  const failed = (title: string, failure: unknown) =>
    $showMessage({
      title,
      type: "error",
      message: getErrorMessage(failure),
      messageList: (failure as Partial<ErrorRecord> | undefined)?.messageList,
    });

  /** True once the server has what stands in the form. */
  async function gravado(): Promise<boolean> {
    if (order.value.id && !service.recordChanged()) return true;
    try {
      await save();
      return Boolean(order.value.id);
    } catch {
      return false;
    }
  }

  /** Where the answer was lost the document tells what happened: who is asked to try again would press the button of the next step. */
  async function vaiPara(code: string): Promise<void> {
    try {
      await service.setAcompanhamento("", code);
    } catch (failure) {
      await service.atualizaEtapaEHistorico().catch(() => undefined);
      if (etapa.value !== code) throw failure;
    }
  }

  /** One step at a time, whatever is clicked twice; a failure stands under the action's name. */
  async function passo(title: string, work: () => Promise<unknown>) {
    if (ocupado.value) return;
    ocupado.value = true;
    try {
      await work();
    } catch (failure) {
      failed(title, failure);
    } finally {
      ocupado.value = false;
    }
  }

  /** Lenses are made from this: what is missing is asked about, since one eye may need none. */
  async function receitaConfere(title: string): Promise<boolean> {
    const settings = useConfigStore().config?.vendas?.otica;
    const { vencida } = validadeReceita(order.value, settings);
    const texts = [...validaOtica(order.value.otica, settings), ...(vencida ? [vencida] : [])];
    if (!texts.length) return true;
    return agrees(
      $confirm(`${texts.join(" ")} Continuar mesmo assim?`, title, {
        type: "warning",
        confirmButtonText: "Continuar",
        cancelButtonText: "Voltar",
      }),
    );
  }

  // --- To the laboratory and back

  async function enviarLaboratorio() {
    if (await receitaConfere(rotulosAcoes.enviarLaboratorio.text))
      Object.assign(laboratorio, { aberto: true, modo: "enviar" });
  }

  async function gravaLaboratorio({ pares, previsaoEntrega }: DadosLaboratorio) {
    if (laboratorio.salvando) return;
    const isSending = laboratorio.modo === "enviar";
    const written = () => formatDatetime(order.value.previsaoEntrega, "DD/MM/YYYY");
    const before = written();
    laboratorio.salvando = true;
    try {
      for (const { id, laboratorio: changes } of pares) {
        const par = order.value.otica?.pares?.find((own) => own.id === id);
        if (par) par.laboratorio = { ...par.laboratorio, ...changes };
      }
      order.value.previsaoEntrega = previsaoEntrega ?? none;
      if (!(await gravado())) return;
      if (isSending) {
        await vaiPara("NO_LABORATORIO");
        laboratorio.aberto = false;
        done("Óculos enviados ao laboratório.");
        void reload();
        return;
      }
      laboratorio.aberto = false;
      done("Laboratório e prazos gravados.");
      const date = written();
      if (!date || date === before) return;
      const question = `A entrega prometida passou para ${date}. Avisar o cliente do novo prazo?`;
      if (
        await agrees(
          $confirm(question, "Avisar novo prazo", { confirmButtonText: "Avisar", cancelButtonText: "Não avisar" }),
        )
      )
        avisar("vendas.pedido.novo_prazo");
    } catch (failure) {
      failed(rotulosAcoes[isSending ? "enviarLaboratorio" : "dadosLaboratorio"].text, failure);
    } finally {
      laboratorio.salvando = false;
    }
  }

  async function iniciaMontagem(action: "montarNaLoja" | "receber") {
    const { text } = rotulosAcoes[action];
    if (action === "montarNaLoja" && !(await receitaConfere(text))) return;
    await passo(text, async () => {
      if (!(await gravado())) return;
      await vaiPara("MONTAGEM");
      done(action === "receber" ? "Óculos recebidos do laboratório." : "Óculos em montagem na loja.");
      void reload();
    });
  }

  // --- The check

  async function registraConferencia(par: OticaParJson) {
    let divergences: string[] = [];
    await passo("Conferência", async () => {
      const conferencia = (par.conferencia ??= {});
      conferencia.conferidoEm ||= new Date().toISOString();
      conferencia.conferidoPor ||= useAppStore().infoLogin.name || "";
      if (!(await gravado())) return;
      const saved = order.value.otica?.pares?.find(({ id }) => id === par.id);
      divergences = saved ? resultadoConferencia(order.value.otica!, saved).divergencias : [];
      if (!divergences.length) done("Conferência registrada.");
    });
    if (!divergences.length) return;
    const question = `Conferência com divergência. ${divergences.join(" ")} Abrir o retrabalho do par?`;
    const isWanted = await agrees(
      $confirm(question, "Conferência", {
        type: "warning",
        confirmButtonText: "Abrir retrabalho",
        cancelButtonText: "Agora não",
      }),
    );
    if (isWanted) abreRetrabalho(par.id, divergences.join("\n"));
  }

  // --- Ready, and out of the house

  async function marcarPronto() {
    const { text } = rotulosAcoes.marcarPronto;
    const { otica = {} } = order.value;
    const open = (otica.pares ?? []).flatMap((par, index) => {
      const { tom, texto } = estadoConferencia(otica, par);
      return tom === "success" ? [] : [`${tituloPar(par, index)}: ${texto.toLowerCase()}.`];
    });
    const question = `${open.join(" ")} Marcar os óculos como prontos mesmo assim?`;
    if (
      open.length &&
      !(await agrees(
        $confirm(question, text, { type: "warning", confirmButtonText: "Marcar pronto", cancelButtonText: "Voltar" }),
      ))
    )
      return;
    await passo(text, async () => {
      if (!(await gravado())) return;
      await vaiPara("PRONTO_RETIRADA");
      done("Óculos prontos para retirar.");
      const tells = await agrees(
        $confirm("Avisar o cliente que os óculos estão prontos para retirar?", "Avisar cliente", {
          confirmButtonText: "Avisar",
          cancelButtonText: "Não avisar",
        }),
      );
      if (tells) avisar("vendas.pedido.pronto");
      void reload();
    });
  }

  async function entregar() {
    const owed = Number(order.value.divida ?? 0);
    if (owed > 0) {
      $showMessage({
        title: "Entrega não registrada",
        message: `Falta receber ${formataDinheiro(owed)} do cliente.`,
        type: "warning",
      });
      return;
    }
    await passo(rotulosAcoes.entregar.text, async () => {
      if (!(await gravado())) return;
      await vaiPara("ENTREGUE");
      command("imprimirTermoGarantia");
      done("Óculos entregues.");
      void reload();
    });
  }

  // --- Made again

  function abreRetrabalho(parId = "", descricao = "") {
    Object.assign(retrabalho, { aberto: true, parId: parId || (order.value.otica?.pares?.[0]?.id ?? ""), descricao });
  }

  /** Tells the number of the order by which the customer pays; nothing when there is none. */
  async function cobraRetrabalho(ocorrenciaId: string): Promise<string> {
    let numero: PedidoService["record"]["numero"];
    try {
      ({ numero } = await pedidoDeCobranca(order.value, ocorrenciaId));
    } catch (failure) {
      failed("Pedido de cobrança não criado", failure);
      return "";
    }
    const own = order.value.otica?.ocorrencias?.find(({ id }) => id === ocorrenciaId);
    if (own) own.descricao = [own.descricao, `Cobrança no pedido Nº ${numero}.`].filter(Boolean).join("\n");
    const isNoted = Boolean(own) && (await gravado());
    return ` Pedido de cobrança Nº ${numero} criado.${isNoted ? "" : " O número ainda não está anotado no retrabalho: salve o pedido de novo."}`;
  }

  async function gravaRetrabalho({ ocorrencia, avisarCliente, cobrarCliente }: Retrabalho) {
    if (retrabalho.salvando) return;
    retrabalho.salvando = true;
    try {
      const { previsaoEntrega = none, dataHoraEntrega = none } = order.value;
      const before = cloneDeep(order.value.otica);
      const target = etapaRetrabalho(before?.pares?.find(({ id }) => id === ocorrencia.parId));
      aplicaRetrabalho(order.value, {
        ...ocorrencia,
        abertaEm: new Date().toISOString(),
        abertaPor: useAppStore().infoLogin.name || "",
      });
      const changes = changedParts(before, order.value.otica);
      if (!(await gravado())) {
        // Only what the rework has changed goes back: a colleague's work may have arrived meanwhile.
        const otica = cloneDeep(withParts(order.value.otica, before, changes, () => undefined));
        Object.assign(order.value, { otica, previsaoEntrega, dataHoraEntrega });
        return;
      }
      retrabalho.aberto = false;
      if (etapa.value !== target) await vaiPara(target);
      const charge = cobrarCliente ? await cobraRetrabalho(ocorrencia.id!) : "";
      done(`Retrabalho registrado.${charge}`);
      if (avisarCliente) avisar("vendas.pedido.novo_prazo");
      void reload();
    } catch (failure) {
      failed("Retrabalho", failure);
    } finally {
      retrabalho.salvando = false;
    }
  }

  const steps: Record<AcaoOtica, () => unknown> = {
    enviarLaboratorio,
    dadosLaboratorio: () => Object.assign(laboratorio, { aberto: true, modo: "dados" }),
    montarNaLoja: () => iniciaMontagem("montarNaLoja"),
    receber: () => iniciaMontagem("receber"),
    imprimirOs: () =>
      passo(rotulosAcoes.imprimirOs.text, async () => (await gravado()) && command("imprimirOsLaboratorio")),
    imprimirTermo: () => command("imprimirTermoGarantia"),
    avisarNovoPrazo: () => avisar("vendas.pedido.novo_prazo"),
    avisarPronto: () => avisar("vendas.pedido.pronto"),
    emitirNota: () => command("gerarNf"),
    retrabalho: () => abreRetrabalho(),
    marcarPronto,
    entregar,
  };
  const executa = (action: AcaoOtica) => steps[action]();

  return {
    laboratorio,
    retrabalho,
    ocupado,
    etapa,
    acoes,
    executa,
    gravaLaboratorio,
    gravaRetrabalho,
    registraConferencia,
    abreRetrabalho,
  };
}

export type Andamento = ReturnType<typeof useAndamento>;
