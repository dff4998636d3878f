/** The way of the glasses from the sale to the pick-up: what the buttons of each stage do. */
import { computed, reactive, toRef } from "vue";
import type { OticaLaboratorioJson, OticaParJson } from "#schema/pedido/optics_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { formatDatetime } from "@/core/format/dates";
import { formataDinheiro } from "@/core/format/numbers";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { mayOnNotes, mostraEmissaoNf } from "@/modules/orders/shared/noteIssue";
import { isEmptyPart, tituloPar } from "./shared/block";
import { type AcaoOtica, acoesEtapaOtica, resultadoConferencia, validaOtica } from "./shared/formula";
import { done, none, useEtapaOtica } from "./useEtapaOtica";
import { useRetrabalho } from "./useRetrabalho";
import { validadeReceita } from "./validity";

/**
 * What the steps need from the form around them. The rework takes the same host without command.
 */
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

/**
 * The Record type demands an entry for each action, so a new AcaoOtica does not compile until it
 * has its label. The texts also serve as titles of questions and of failed steps.
 */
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

interface EstadoConferencia {
  tom: "success" | "warning" | "danger";
  texto: string;
}

/** How far the check of a pair is. */
export function estadoConferencia(
  otica: Parameters<typeof resultadoConferencia>[0],
  par: OticaParJson,
): EstadoConferencia {
  // Divergences come first: measures out of tolerance are a danger even while the check is not
  // registered, and registering them only changes the text.
  const { conferido, divergencias } = resultadoConferencia(otica, par);
  if (divergencias.length)
    return { tom: "danger", texto: conferido ? "Conferido com divergência" : "Medidas com divergência" };
  if (conferido) return { tom: "success", texto: "Conferido" };
  // One measured eye is enough for "Conferência não registrada"; "Sem conferência" needs both eyes
  // empty.
  return {
    tom: "warning",
    texto:
      isEmptyPart(par.conferencia?.od) && isEmptyPart(par.conferencia?.oe)
        ? "Sem conferência"
        : "Conferência não registrada",
  };
}

/**
 * What the laboratory dialog hands over. The pairs are matched by id, and a null previsaoEntrega
 * clears the promised date.
 */
export interface DadosLaboratorio {
  pares: { id: string; laboratorio: OticaLaboratorioJson }[];
  previsaoEntrega: string | null;
}

/**
 * Most steps follow one path: gravado stores the form, vaiPara changes the stage, then done tells
 * it and reload runs unawaited. A refused save ends the step quietly, because save has told the
 * reason; a failed stage change rejects into the surrounding run, which has the title for it.
 */
export function useAndamento({ service, save, reload, command, avisar }: AndamentoHost) {
  const { order, etapa, gravado, vaiPara } = useEtapaOtica({ service, save });
  const work = useWork("", "notice");
  // Kept apart from work, so that the laboratory dialog shows its own saving state in salvando
  // while ocupado follows the other steps.
  const sending = useWork("", "notice");
  const laboratorio = reactive({ aberto: false, modo: "enviar", salvando: toRef(sending, "isBusy") });
  const podeGerarNota = computed(
    () => order.value.situacao === "FECHADO" && mayOnNotes("cria") && mostraEmissaoNf(order.value),
  );
  const acoes = computed(() => acoesEtapaOtica(etapa.value, { podeGerarNota: podeGerarNota.value }));

  const { retrabalho, abreRetrabalho, gravaRetrabalho } = useRetrabalho({ service, save, reload, avisar });

  /** Lenses are made from this: what is missing is asked about, since one eye may need none. */
  async function receitaConfere(title: string): Promise<boolean> {
    const settings = useConfigStore().config?.vendas?.otica;
    const { vencida } = validadeReceita(order.value, settings);
    // Only vencida is asked about here; the warning for children, crianca, is left out of the
    // question.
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
    // Only opens the dialog. The stage changes later, when gravaLaboratorio runs with modo
    // "enviar" and calls despacha.
    if (await receitaConfere(rotulosAcoes.enviarLaboratorio.text))
      Object.assign(laboratorio, { aberto: true, modo: "enviar" });
  }

  // Runs inside the sending of gravaLaboratorio, after the record is stored. If vaiPara rejects,
  // the lines below are skipped, so the dialog stays open and no success is told.
  async function despacha() {
    await vaiPara("NO_LABORATORIO");
    laboratorio.aberto = false;
    done("Óculos enviados ao laboratório.");
    void reload();
  }

  async function ofereceNovoPrazo(date: string) {
    const question = `A entrega prometida passou para ${date}. Avisar o cliente do novo prazo?`;
    const buttons = { confirmButtonText: "Avisar", cancelButtonText: "Não avisar" };
    if (await agrees($confirm(question, "Avisar novo prazo", buttons))) avisar("vendas.pedido.novo_prazo");
  }

  function gravaLaboratorio({ pares, previsaoEntrega }: DadosLaboratorio) {
    // Read once before anything is awaited, so the title and the branch after the save belong to
    // the same mode.
    const isSending = laboratorio.modo === "enviar";
    const title = rotulosAcoes[isSending ? "enviarLaboratorio" : "dadosLaboratorio"].text;
    // A function, because the date is read before the change and again after the save. Only the
    // day is compared: moving from 10/03/2026 to 12/03/2026 leads to the question, another hour on
    // the same day does not.
    const written = () => formatDatetime(order.value.previsaoEntrega, "DD/MM/YYYY");
    return sending.run(
      async () => {
        const before = written();
        // The changes are laid over what the pair already has, so laboratory fields that the
        // dialog does not send are kept. An id that is no longer in the order is skipped.
        for (const { id, laboratorio: changes } of pares) {
          const par = order.value.otica?.pares?.find((own) => own.id === id);
          if (par) par.laboratorio = { ...par.laboratorio, ...changes };
        }
        // Null, typed as undefined, takes the date out on the server too; a plain undefined would
        // not say that it was cleared.
        order.value.previsaoEntrega = previsaoEntrega ?? none;
        if (!(await gravado())) return;
        // Sending ends here, so a new delivery date is offered to the customer only when the data
        // are edited afterwards.
        if (isSending) return despacha();
        laboratorio.aberto = false;
        done("Laboratório e prazos gravados.");
        const date = written();
        if (date && date !== before) await ofereceNovoPrazo(date);
      },
      { title },
    );
  }

  // Both ways lead to MONTAGEM. Only assembly in the shop checks the prescription here; for
  // glasses that come back, enviarLaboratorio asks before they are sent.
  async function iniciaMontagem(action: "montarNaLoja" | "receber") {
    const { text } = rotulosAcoes[action];
    if (action === "montarNaLoja" && !(await receitaConfere(text))) return;
    await work.run(
      async () => {
        if (!(await gravado())) return;
        await vaiPara("MONTAGEM");
        done(action === "receber" ? "Óculos recebidos do laboratório." : "Óculos em montagem na loja.");
        void reload();
      },
      { title: text },
    );
  }

  // --- The check

  async function registraConferencia(par: OticaParJson) {
    // Filled inside the run and read after it, so the question about rework appears when the work
    // is over. It stays empty if the save fails, and then nothing is asked.
    let divergences: string[] = [];
    await work.run(
      async () => {
        const conferencia = (par.conferencia ??= {});
        // Date and name are set only where they are empty: registering the same pair again keeps
        // those of the first check.
        conferencia.conferidoEm ||= new Date().toISOString();
        conferencia.conferidoPor ||= useAppStore().infoLogin.name || "";
        if (!(await gravado())) return;
        // Looked up again by id, since par may no longer be the object that the record holds after
        // the save.
        const saved = order.value.otica?.pares?.find(({ id }) => id === par.id);
        divergences = saved ? resultadoConferencia(order.value.otica!, saved).divergencias : [];
        if (!divergences.length) done("Conferência registrada.");
      },
      { title: "Conferência" },
    );
    if (!divergences.length) return;
    const question = `Conferência com divergência. ${divergences.join(" ")} Abrir o retrabalho do par?`;
    const isWanted = await agrees(
      $confirm(question, "Conferência", {
        type: "warning",
        confirmButtonText: "Abrir retrabalho",
        cancelButtonText: "Agora não",
      }),
    );
    // The same divergences that the question joins with spaces go into the description one to a
    // line.
    if (isWanted) abreRetrabalho(par.id, divergences.join("\n"));
  }

  // --- Ready, and out of the house

  async function marcarPronto() {
    const { text } = rotulosAcoes.marcarPronto;
    const { otica = {} } = order.value;
    // One sentence for each pair whose check is not a success, such as its title followed by ":
    // sem conferência." With no pairs, or all of them checked without divergence, the list is
    // empty and no question is asked.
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
    await work.run(
      async () => {
        if (!(await gravado())) return;
        await vaiPara("PRONTO_RETIRADA");
        done("Óculos prontos para retirar.");
        // The stage is already stored, so "Não avisar" undoes nothing. The question is awaited
        // inside the run: ocupado stays true and the reload waits until it is answered.
        const tells = await agrees(
          $confirm("Avisar o cliente que os óculos estão prontos para retirar?", "Avisar cliente", {
            confirmButtonText: "Avisar",
            cancelButtonText: "Não avisar",
          }),
        );
        if (tells) avisar("vendas.pedido.pronto");
        void reload();
      },
      { title: text },
    );
  }

  async function entregar() {
    // A missing debt counts as 0. With 150 owed the delivery stops before anything is saved; 0 or
    // less lets it go on.
    const owed = Number(order.value.divida ?? 0);
    if (owed > 0) {
      $showMessage({
        title: "Entrega não registrada",
        message: `Falta receber ${formataDinheiro(owed)} do cliente.`,
        type: "warning",
      });
      return;
    }
    await work.run(
      async () => {
        if (!(await gravado())) return;
        await vaiPara("ENTREGUE");
        // Comes after vaiPara, so the warranty term is printed only once the order stands as
        // delivered.
        command("imprimirTermoGarantia");
        done("Óculos entregues.");
        void reload();
      },
      { title: rotulosAcoes.entregar.text },
    );
  }

  // Typed by AcaoOtica like the labels: an action without a step does not compile.
  const steps: Record<AcaoOtica, () => unknown> = {
    enviarLaboratorio,
    // Opens the same dialog as sending does, but modo "dados" makes gravaLaboratorio store the
    // data and leave the stage alone.
    dadosLaboratorio: () => Object.assign(laboratorio, { aberto: true, modo: "dados" }),
    montarNaLoja: () => iniciaMontagem("montarNaLoja"),
    receber: () => iniciaMontagem("receber"),
    // Stores the form first, and prints nothing if that fails, so the paper does not differ from
    // the stored order.
    imprimirOs: () =>
      work.run(async () => (await gravado()) && command("imprimirOsLaboratorio"), {
        title: rotulosAcoes.imprimirOs.text,
      }),
    imprimirTermo: () => command("imprimirTermoGarantia"),
    avisarNovoPrazo: () => avisar("vendas.pedido.novo_prazo"),
    avisarPronto: () => avisar("vendas.pedido.pronto"),
    emitirNota: () => command("gerarNf"),
    // Without a pair id, abreRetrabalho proposes the first pair.
    retrabalho: () => abreRetrabalho(),
    marcarPronto,
    entregar,
  };
  // Hands back what the step returns, so a caller can await the steps that are asynchronous.
  const executa = (action: AcaoOtica) => steps[action]();

  return {
    laboratorio,
    retrabalho,
    ocupado: toRef(work, "isBusy"),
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
