/** What is recorded in the outside CRM when a conversation ends. */
import { reactive } from "vue";
import type { CrmContextJson } from "#schema/supportcenter/crm/crm_pb.js";
import type { ErrorRecord } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import type { CrmHandOffService, Feito } from "./catalogo";

/**
 * Every member may be missing. dealId and stageId count only with associarNegocio, and the task's
 * members only with criarTarefa.
 */
export interface EscolhasAoResolver {
  resultado?: string;
  registrarAtividade?: boolean;
  modo?: "transcricao" | "resumo";
  texto?: string;
  associarNegocio?: boolean;
  dealId?: string;
  stageId?: string;
  criarTarefa?: boolean;
  tituloTarefa?: string;
  prazo?: string;
  responsavel?: string;
}

export const PRAZO = "2d";
export const prazos = [
  { value: "0d", text: "Hoje" },
  { value: "1d", text: "Amanhã" },
  { value: "2d", text: "Em 2 dias" },
  { value: "7d", text: "Em uma semana" },
  { value: "30d", text: "Em 30 dias" },
];

/** "2d": in two days, at the end of the working day. */
export function vencimento(prazo = PRAZO, now = new Date()): string {
  // Works on a copy, so the caller's date stays as it was.
  const due = new Date(now);
  // parseInt reads the leading digits, so "7d" gives 7. Text without any gives NaN and thereby 0,
  // which is today. setDate carries over the end of a month or year.
  due.setDate(due.getDate() + (Number.parseInt(prazo, 10) || 0));
  // 18:00 in the browser's time zone; toISOString then writes that moment in UTC.
  due.setHours(18, 0, 0, 0);
  return due.toISOString();
}

/** What operators keep from one conversation to the next, while the page is open. */
export const lembradas = reactive<{
  escolhas?: Omit<EscolhasAoResolver, "texto" | "dealId" | "stageId" | "tituloTarefa">;
}>({});

/** How far the recording of one conversation has come: a second try goes on with the step that failed. */
export interface Andamento {
  /**
   * The key is made before the first try and kept for all later ones. feito stays unset until the
   * step has succeeded.
   */
  atividade: { once: OnceKey; feito?: Feito };
  tarefa: { once: OnceKey; feito?: Feito };
}
export const novoAndamento = (): Andamento => ({ atividade: { once: new OnceKey() }, tarefa: { once: new OnceKey() } });

/**
 * Runs a step at most once successfully: a stored result is returned without calling work. A
 * failed try leaves feito unset, so the next one calls work again with the same key.
 */
async function passo(step: Andamento["atividade"], work: (once: OnceKey) => Promise<Feito>): Promise<Feito> {
  if (step.feito) return step.feito;
  try {
    step.feito = await work(step.once);
  } catch (error) {
    // An earlier try had arrived: go on with its answer.
    const { code, body } = error as ErrorRecord;
    // Only ALREADY_DONE with an answer in its body counts as success. Any other error is thrown
    // on, which also keeps the following steps from starting.
    const first = code === "ALREADY_DONE" ? (body as { answer?: Partial<Feito> }).answer : undefined;
    if (!first) throw error;
    step.feito = { context: first.context ?? {}, queued: first.queued ?? false };
  }
  return step.feito;
}

type Service = Pick<CrmHandOffService, "logActivity" | "createTask">;

/**
 * Records the activity first and the task second, each only if chosen. To resume after an error,
 * pass the same andamento again: the default is a new one per call, with new keys and nothing
 * marked as done. With neither step chosen, contexto stays null.
 */
export async function registraNoCrmAoResolver(
  service: Service,
  caseId: string,
  escolhas: EscolhasAoResolver,
  andamento = novoAndamento(),
): Promise<{ contexto: CrmContextJson | null; naFila: boolean }> {
  const {
    resultado = "",
    registrarAtividade,
    modo,
    texto = "",
    associarNegocio,
    dealId = "",
    stageId = "",
    criarTarefa,
    tituloTarefa = "",
    prazo,
    responsavel = "",
  } = escolhas;
  let contexto: CrmContextJson | null = null;
  let naFila = false;
  // The later step's context replaces the earlier one, whereas naFila stays true once any step was
  // queued.
  const take = ({ context, queued }: Feito) => {
    contexto = context;
    naFila ||= queued;
  };
  const deal = associarNegocio ? { dealId, stageId } : { dealId: "", stageId: "" };
  if (registrarAtividade) {
    // A missing modo falls to the summary, as "resumo" does.
    const mode = modo === "transcricao" ? "CRM_ACTIVITY_MODE_TRANSCRIPT" : "CRM_ACTIVITY_MODE_SUMMARY";
    take(
      await passo(andamento.atividade, (once) =>
        service.logActivity(caseId, { mode, text: texto, result: resultado, ...deal, onResolve: true }, once),
      ),
    );
  }
  if (criarTarefa) {
    take(
      await passo(andamento.tarefa, (once) =>
        service.createTask(
          caseId,
          { title: tituloTarefa, dueAt: vencimento(prazo), ownerId: responsavel, dealId: deal.dealId, onResolve: true },
          once,
        ),
      ),
    );
  }
  return { contexto, naFila };
}
