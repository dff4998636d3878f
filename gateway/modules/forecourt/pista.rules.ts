/*
 * Links an organisation to the agent on its forecourt and reports what that agent last sent. A
 * user requests a short-lived code, the agent exchanges it for a token, and from then on its state
 * reports supply the nozzles and tanks that the status call returns. Unpairing ends the link
 * together with its commands.
 */
import { randomInt } from "node:crypto";
import { PistaService } from "#schema/pista/pista_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { tankNumber } from "../../../src/modules/forecourt/shared/fuel.ts";
import { demandPatience, noteFailure } from "../../core/access/attempts.ts";
import { makeToken, spendToken } from "../../core/access/proofs.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { agentContext, agentOf, isHeard, noteState, pair, unpair } from "./agent.ts";
import { endCommands } from "./commands.ts";

const PAIRING = "forecourt-pairing";
const MINUTES = 10;

rule(PistaService.method.get, (_, context) => {
  // An organisation without an agent gets empty lists and pareado false, not an error.
  const agent = agentOf(context);
  const pareado = Boolean(agent?.pareamentoId);
  return {
    pista: { bicos: agent?.pista?.bicos ?? [], tanques: agent?.pista?.tanques ?? [] },
    pareado,
    aceitaComandos: pareado && isHeard(agent) && Boolean(agent?.aceitaComandos),
    ultimoEstado: agent?.ultimoEstado,
    agenteNome: agent?.nome,
    pareadoEm: agent?.pareadoEm,
  };
});

rule(PistaService.method.iniciaPareamento, (_, context) => {
  // Built digit by digit and kept as text, so leading zeros survive and the code is always eight
  // characters long.
  const codigo = Array.from({ length: 8 }, () => randomInt(10)).join("");
  makeToken(context.store, PAIRING, context.orgId, MINUTES, {}, codigo);
  return { codigo, validade: new Date(Date.now() + MINUTES * 60_000).toISOString() };
});

// The caller has no organisation context yet; the code alone determines which organisation the
// agent joins.
rule(PistaService.method.concluiPareamento, ({ codigo = "", nome = "" }, { store, caller }) => {
  const guesser = `pareamento ${caller.ip ?? ""}`;
  // Runs before the code is looked up, and failures are counted per caller IP.
  demandPatience(guesser);
  return store.transaction(() => {
    let orgId: string;
    try {
      orgId = spendToken(
        store,
        PAIRING,
        onlyNumber(codigo),
        "Este código não vale mais. Gere outro em Posto › Automação da pista.",
      ).subject;
    } catch (error) {
      // Only a refused code counts as a failed attempt; an unexpected error passes through
      // uncounted.
      if (error instanceof Refusal) noteFailure(guesser);
      throw error;
    }
    const context = new Context(store, { orgId });
    const org = context.orgs.get(orgId);
    return { token: pair(context, nome.trim() || "Agente da pista"), empresa: companyName(org) };
  });
});

rule(PistaService.method.despareia, (_, context) => {
  // One transaction, so the agent is not left unpaired with its commands still open.
  context.transaction(() => {
    unpair(context);
    endCommands(context, "O agente foi despareado.");
  });
  return { pareado: false };
});

rule(PistaService.method.estado, ({ aceitaComandos = false, bicos = [], tanques = [] }, caller) => {
  // Tank numbers go through the same conversion on both sides, so a nozzle's tank can be matched
  // with the tank list.
  noteState(agentContext(caller), aceitaComandos, {
    bicos: bicos.map((bico) => ({ ...bico, bomba: bico.bomba?.trim(), tanque: tankNumber(bico.tanque) })),
    tanques: tanques.map((tanque) => ({ ...tanque, numero: tankNumber(tanque.numero) })),
  });
  return {};
});
