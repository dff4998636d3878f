/** The outside CRM beside the open conversation. */
import { computed, ref, shallowReactive } from "vue";
import type { CrmContextJson, CrmDealJson } from "#schema/supportcenter/crm/crm_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useWorks } from "@/core/dialogs/useWork";
import { getErrorMessage } from "@/core/services/errors";
import { CrmHandOffService, type SugestaoDeNegocio } from "../crm/catalogo";
import { type EscolhasAoResolver, lembradas, PRAZO, registraNoCrmAoResolver } from "../crm/resolving";
import { caseLabel, type CaseRow } from "../shared/caseRow";
import { logged } from "../shared/logged";
import type { CaseActions } from "./useCaseActions";
import type { Console } from "./state";

/** States in which conversations are recorded in the CRM; while it is offline they wait in a queue. */
const recorded = ["linked", "send-only", "offline"];

/**
 * Every conversation has its own entry in the maps here, so selecting another one swaps what is
 * shown without a request. The load, created, resolved and resolveQuickly functions replace the
 * context whenever an answer brings a newer one.
 */
export function useCrm(desk: Console, actions: CaseActions) {
  const service = new CrmHandOffService();
  // Shallow maps react to setting or deleting an entry, not to changes inside it. A stored object
  // therefore has to be replaced, as created does with a copy when it adds usedIn.
  const contexts = shallowReactive(new Map<string, CrmContextJson>());
  const suggestions = shallowReactive(new Map<string, SugestaoDeNegocio & { usedIn?: string }>());
  /** Deals that were made in each conversation: one suggestion is enough. */
  const made = new Map<string, string[]>();
  const dialogs = ref({ deal: false, resolve: false });
  /** Whose conversation the open dialog is about. */
  const caseId = ref("");
  const workOn = useWorks("Resolver atendimento");

  const context = computed(() => contexts.get(desk.state.selectedId) ?? {});
  const suggestion = computed(() => suggestions.get(desk.state.selectedId));
  const take = (id: string, next: CrmContextJson) => void contexts.set(id, next);

  // The latest request of each conversation. It lets recordAndResolve wait for a context that is
  // still on its way; waiting for one that has already ended costs nothing.
  const loads = new Map<string, Promise<void>>();
  function load({ id }: CaseRow) {
    const loading = service.getContext(id).then((found) => take(id, found), logged("consultar o CRM"));
    loads.set(id, loading);
    return loading;
  }

  /** A link in what was sent is often an offer. */
  async function sent(id: string, text: string) {
    const { capabilities, state = "" } = contexts.get(id) ?? {};
    if (
      !/https?:\/\//i.test(text) ||
      !capabilities?.deals ||
      made.get(id)?.length ||
      !["linked", "none", "suggest"].includes(state)
    )
      return;
    await service
      .suggestDeal(id)
      .then((found) => void suggestions.set(id, found), logged("sugerir negócio pelo link da conversa"));
  }

  function openDeal() {
    // Kept apart from the selection, because the operator may open another conversation while the
    // dialog stands. Both created and resolved work on this id.
    caseId.value = desk.state.selectedId;
    dialogs.value.deal = true;
  }

  interface Created {
    deal?: CrmDealJson;
    context: CrmContextJson;
    queued?: boolean;
    comContato?: boolean;
    contatoNaFila?: boolean;
  }
  function created({ deal, context: next, queued, comContato, contatoNaFila }: Created) {
    const id = caseId.value;
    take(id, next);
    dialogs.value.deal = false;
    const name = next.providerName || "CRM";
    // Only the contact is waiting and no deal exists yet, so this returns before the conversation
    // is noted in made. A later link can still bring a suggestion.
    if (contatoNaFila)
      return $showMessage({
        type: "warning",
        message: "Sem conexão com o CRM: o contato entrou na fila. Crie o negócio depois de reconectar",
      });
    // A deal without an id is stored as "". The list then has length 1, which is all that sent
    // looks at.
    made.set(id, [...(made.get(id) ?? []), deal?.id ?? ""]);
    const shown = suggestions.get(id);
    if (shown) suggestions.set(id, { ...shown, usedIn: name });
    if (queued)
      return $showMessage({
        type: "warning",
        message: "Sem conexão com o CRM: o negócio entrou na fila e sai ao reconectar",
      });
    $showMessage({
      type: "success",
      message: comContato ? `Contato e negócio criados no ${name}` : `Negócio criado no ${name}`,
    });
  }

  /** With the choices of last time, and whatever the CRM says. */
  async function resolveQuickly(item: CaseRow) {
    const own = contexts.get(item.id) ?? {};
    const { escolhas = {} } = lembradas;
    // With nothing remembered this gives a transcript, no result and no task. A remembered
    // criarTarefa counts only if the CRM has tasks now and is not "send-only", so a choice made
    // with one CRM is not forced on another.
    const choices: EscolhasAoResolver = {
      registrarAtividade: true,
      modo: escolhas.modo ?? "transcricao",
      resultado: escolhas.resultado ?? "",
      associarNegocio: false,
      criarTarefa: Boolean(escolhas.criarTarefa && own.capabilities?.tasks && own.state !== "send-only"),
      prazo: escolhas.prazo ?? PRAZO,
      responsavel: escolhas.responsavel ?? "",
      tituloTarefa: `Follow-up do atendimento ${caseLabel(item)}`.trim(),
    };
    // The summary must exist before the record is written, as it travels in choices.texto. If it
    // fails, the mode goes back to the transcript and the resolving carries on.
    if (choices.modo === "resumo") {
      try {
        choices.texto = await service.resumeIa(item.id, !own.rules?.includeInternalNotes);
      } catch {
        choices.modo = "transcricao";
        $showMessage({ type: "warning", message: "Resumo com IA indisponível: o CRM recebe a transcrição" });
      }
    }
    // The CRM comes first and the case is resolved after it, but an error here ends in a warning,
    // so a CRM that fails does not keep the case open.
    try {
      const { contexto, naFila } = await registraNoCrmAoResolver(service, item.id, choices);
      if (contexto) take(item.id, contexto);
      if (naFila) $showMessage({ type: "warning", message: "Sem conexão com o CRM: o registro entrou na fila" });
    } catch (error) {
      $showMessage({
        type: "warning",
        message: `Atendimento resolvido sem registro no CRM: ${getErrorMessage(error)}`,
      });
    }
    await actions.resolve(choices.resultado, item);
  }

  /** "Resolver": as the company has said, with a question, without one, or without the CRM. */
  async function resolve(asks = false) {
    const item = desk.selected.value;
    // The work is keyed by case id, the same key that isBusy reads for the selected conversation.
    // One case being resolved does not show another as busy.
    if (item) await workOn(item.id).run(() => recordAndResolve(item, asks));
  }

  async function recordAndResolve(item: CaseRow, asks: boolean): Promise<void> {
    // A quick click must not pass the CRM by.
    if (!contexts.has(item.id)) await loads.get(item.id);
    // For example, "linked" with logOnResolve set is recorded, while "none" is resolved without
    // the CRM even if asks is true. A context that failed to load has the state "" and takes that
    // second way too.
    const { state = "", rules } = contexts.get(item.id) ?? {};
    const isRecorded = recorded.includes(state) && (asks || rules?.logOnResolve);
    if (!isRecorded) return actions.resolve("", item);
    if (asks || rules?.confirmBeforeLog) {
      // No dialog if another conversation is open by now: it would catch what the operator types.
      if (desk.state.selectedId !== item.id)
        return $showMessage({
          type: "warning",
          message: `O atendimento ${caseLabel(item)} ainda não foi resolvido: falta confirmar o registro no CRM`,
        });
      // The case is still unresolved when this returns, and the work ends here, so it does not
      // stay busy behind the dialog. The resolved function carries on from caseId.
      caseId.value = item.id;
      dialogs.value.resolve = true;
      return;
    }
    await resolveQuickly(item);
  }

  async function resolved({
    resultado,
    contexto,
    naFila,
  }: {
    resultado: string;
    contexto: CrmContextJson | null;
    naFila: boolean;
  }) {
    const id = caseId.value;
    if (contexto) take(id, contexto);
    if (naFila) $showMessage({ type: "warning", message: "Sem conexão com o CRM: o registro entrou na fila" });
    // The selected row is tried first because the open conversation need not be in the current
    // list.
    const item = desk.selected.value?.id === id ? desk.selected.value : desk.cases.value.find((one) => one.id === id);
    if (item) await actions.resolve(resultado, item);
  }

  return {
    context,
    suggestion,
    dialogs,
    caseId,
    isBusy: computed(() => workOn(desk.state.selectedId).isBusy),
    load,
    sent,
    openDeal,
    created,
    resolve,
    resolved,
    take,
    /** Whether "Resolver" can record at all. */
    mayRecord: computed(() => recorded.includes(context.value.state ?? "")),
    contextOf: (id: string): CrmContextJson => contexts.get(id) ?? {},
    suggestionOf: (id: string) => suggestions.get(id),
    dismiss: () => void suggestions.delete(desk.state.selectedId),
  };
}

export type Crm = ReturnType<typeof useCrm>;
