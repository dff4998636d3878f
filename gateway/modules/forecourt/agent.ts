/** The agent: the program at the station that controls pumps and gauges. How it authenticates, and its last state. */
import { AgenteSchema, type AgenteJson, type PistaJson } from "#schema/pista/pista_pb.js";
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { publish } from "../../core/realtime.ts";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import type { Store } from "../../core/store.ts";

const ID = "agente";
const TOKEN = "forecourt-agent";
/** Milliseconds without a message after which the agent counts as offline; it reports at least every ten seconds. */
export const SILENT_AFTER = 30_000;
/** Interval for storing the agent's state, which arrives every second; changes of the forecourt are stored at once. */
const WRITE_AFTER = 60_000;

const agents = (context: Context) => context.records(AgenteSchema);

/** States received since the last stored one, kept in memory. */
const heard = new WeakMap<Store, Map<string, AgenteJson>>();

export function agentOf(context: Context): AgenteJson | undefined {
  const stored = agents(context).find(ID);
  const latest = heard.get(context.store)?.get(context.orgId);
  return latest && latest.pareamentoId === stored?.pareamentoId ? latest : stored;
}

export const isHeard = (agent: AgenteJson | undefined): boolean =>
  Boolean(agent?.pareamentoId && agent.ultimoEstado && Date.now() - Date.parse(agent.ultimoEstado) < SILENT_AFTER);

function keep(context: Context, agent: AgenteJson): void {
  if (agents(context).find(ID)) agents(context).update(ID, agent, { version: false });
  else agents(context).create(agent, ID);
}

/** Name of the simulated forecourt. */
export const PLAYED = "Pista simulada";

/** The agent's token, derived from its pairing. */
export const tokenOf = (context: Context, { pareamentoId = "" }: AgenteJson): string =>
  makeLink(context, TOKEN, { pareamentoId }, { days: Infinity, same: pareamentoId });

/** Pairs an agent: makes a new token, and revokes the former one. */
export function pair(context: Context, nome: string): string {
  const pareamentoId = newId();
  const agent = {
    ...agents(context).find(ID),
    nome,
    pareamentoId,
    pareadoEm: new Date().toISOString(),
    ultimoEstado: undefined,
    aceitaComandos: false,
  };
  keep(context, agent);
  return tokenOf(context, agent);
}

export function unpair(context: Context): void {
  const agent = agents(context).find(ID);
  if (agent) keep(context, { ...agent, pareamentoId: "", pareadoEm: undefined, aceitaComandos: false });
}

const unpaired = () =>
  new Refusal(
    401,
    "AGENT_UNPAIRED",
    "Este agente não está pareado. Peça um novo código em Posto › Automação da pista.",
  );

/** The context of the company whose agent calls. */
export function agentContext({ store, caller }: Context): Context {
  try {
    const { context, data } = openLink<{ pareamentoId: string }>(store, TOKEN, caller.token);
    if (agents(context).find(ID)?.pareamentoId === data.pareamentoId) return context;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
  }
  throw unpaired();
}

const shape = ({ bicos = [], tanques = [] }: PistaJson = {}) =>
  JSON.stringify([
    bicos.map(({ numero, bomba, tanque, produto, preco }) => [numero, bomba, tanque, produto, preco]),
    tanques,
  ]);

export function noteState(context: Context, aceitaComandos: boolean, pista: PistaJson): void {
  const stored = agents(context).get(ID);
  const agent: AgenteJson = { ...stored, aceitaComandos, pista, ultimoEstado: new Date().toISOString() };
  const known = heard.get(context.store) ?? new Map<string, AgenteJson>();
  heard.set(context.store, known.set(context.orgId, agent));
  const isDue = !stored.ultimoEstado || Date.now() - Date.parse(stored.ultimoEstado) > WRITE_AFTER;
  if (isDue || shape(stored.pista) !== shape(pista)) keep(context, agent);
  tellBoards(context, "estado", { aceitaComandos, bicos: pista.bicos ?? [] });
}

/** Sends an event to the open boards of the forecourt. */
export function tellBoards(
  context: Context,
  tipo: "estado" | "abastecimento" | "comando" | "bico",
  dados: object,
): void {
  const { orgId: org } = context;
  context.afterwards(() => publish(channelAddress("forecourt", { org }), tipo, { tipo, dados }));
}
