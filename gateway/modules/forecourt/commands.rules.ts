/*
 * Serves both ends of the pump command queue: users list commands, send them and change prices,
 * while the agent fetches them, reports results and records its own. The user's rules only store
 * pending commands; these leave when the agent asks for them, which marks them as sent. The
 * agent's rules first swap the caller's context for the one its token opens, so an unpaired agent
 * is refused before any command is touched. A price reaches nozzle and product only once the agent
 * reports it as carried out.
 */
import { BicoSchema, type BicoJson } from "#schema/bico/bico_pb.js";
import { ComandoService, type ComandoJson } from "#schema/comando/comando_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { changeProduct } from "../products/shared/change.ts";
import { demandFuel, nozzles } from "./shared/fuels.ts";
import { agentContext, agentOf, isHeard, tellBoards } from "./agent.ts";
import { changeCommand, commands, due, endLate } from "./commands.ts";

/**
 * Status and user are set after the spread, so a passed command cannot override them.
 */
function make(context: Context, command: ComandoJson): ComandoJson {
  const { user } = context.caller;
  const made = commands(context).create({
    ...command,
    situacao: "SITUACAO_PENDENTE",
    userId: user?.id,
    userName: user?.name,
  });
  tellBoards(context, "comando", made);
  return made;
}

rule(ComandoService.method.list, ({ filter = {}, ids = [] }, context) => {
  // Expire first, so that the list shows lapsed pump commands as such even while no agent is
  // fetching.
  endLate(context);
  return {
    comandoList: commands(context).list({
      ...filter,
      ids,
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" }],
    }),
  };
});

rule(
  ComandoService.method.envia,
  ({ tipo, numeroBomba = "", numeroBico = 0, limite, limiteValor = 0, nivelPreco = 0 }, context) => {
    if (!tipo || tipo === "TIPO_UNSPECIFIED") throw invalid("Escolha o comando.", "tipo");
    if (tipo === "TIPO_PRECO") throw invalid("Preços são trocados em Posto › Preços da pista.", "tipo");
    const agent = agentOf(context);
    // Refused rather than queued: a pump command expires 30 seconds after its creation, so it
    // would lapse unless the agent came back in that time.
    if (!isHeard(agent))
      throw new Refusal(409, "AGENT_SILENT", "O agente da pista não responde agora. O comando não foi enviado.");
    if (!agent!.aceitaComandos) throw new Refusal(409, "AGENT_READS_ONLY", "O agente da pista não aceita comandos.");
    const nozzle = nozzles(context).find(({ numero }) => numero === numeroBico);
    // A pump number alone is enough, even with an unknown nozzle; the command then carries no
    // fuel. Without one, the nozzle must be registered, since its pump is used below.
    if (!numeroBomba.trim() && !nozzle) throw invalid("Escolha a bomba.", "numeroBomba");
    const isPreset = tipo === "TIPO_PRESET";
    if (isPreset && (!limite || limite === "LIMITE_NENHUM" || !(Number(limiteValor) > 0)))
      throw invalid("Informe os litros ou o valor.", "limiteValor");
    return {
      comando: make(context, {
        tipo,
        numeroBomba: numeroBomba.trim() || nozzle?.numBomba,
        numeroBico,
        nivelPreco,
        produtoId: nozzle?.produtoId,
        produtoNome: nozzle?.produtoNome,
        limite: isPreset ? limite : "LIMITE_NENHUM",
        limiteValor: isPreset ? limiteValor : 0,
      }),
    };
  },
);

rule(ComandoService.method.trocaPreco, ({ produtoId, precoAvista = 0, precoAprazo = 0, aplicarEm }, context) => {
  const fuel = demandFuel(context, produtoId);
  if (!(Number(precoAvista) > 0))
    throw invalid("Informe o preço à vista: com 0 o combustível sairia de graça.", "precoAvista");
  // One minute of grace lets the current minute be chosen: 10:00 still passes when sent at
  // 10:00:40.
  if (aplicarEm && Date.parse(aplicarEm) < Date.now() - 60_000)
    throw invalid("Escolha um horário que ainda vem, ou troque o preço agora.", "aplicarEm");
  // Pairing is enough here, unlike for pump commands: prices do not expire, so they wait for an
  // agent that is silent now.
  if (!agentOf(context)?.pareamentoId)
    throw new Refusal(
      409,
      "AGENT_UNPAIRED",
      "Nenhum agente está pareado: ninguém levaria o preço às bombas. Sem automação, altere o preço no cadastro do produto: os bicos o seguem.",
    );
  const own = nozzles(context).filter((bico) => bico.produtoId === fuel.id);
  if (!own.length) throw invalid(`Nenhum bico vende ${fuel.nome}.`, "produtoId");
  // One id ties the commands of all nozzles together: `applyPrice` uses it to update the product
  // once, and `followFuel` to find nozzles still lacking the price.
  const trocaId = newId();
  return {
    comandos: context.transaction(() =>
      own.map(({ numero, numBomba }) =>
        make(context, {
          tipo: "TIPO_PRECO",
          produtoId,
          produtoNome: fuel.nome,
          numeroBico: numero,
          numeroBomba: numBomba,
          precoAvista,
          precoAprazo,
          aplicarEm,
          trocaId,
        }),
      ),
    ),
  };
});

rule(ComandoService.method.pendentes, (_, caller) => {
  const context = agentContext(caller);
  // `due` also expires, replaces and marks commands while it builds the answer; the transaction
  // keeps these changes together.
  return { comandos: context.transaction(() => due(context)) };
});

/** Stores a price that the pump has taken: in the nozzle, and, with the first one, in the fuel. */
function applyPrice(
  context: Context,
  { produtoId = "", numeroBico, precoAvista, precoAprazo, trocaId, enviadoEm = "" }: ComandoJson,
): void {
  // Ignore late reports of prices that were replaced since.
  const isOld = (match: Partial<ComandoJson>) =>
    commands(context).exists({
      match: { ...match, tipo: "TIPO_PRECO", situacao: "SITUACAO_EXECUTADO" },
      conditions: [{ fieldName: "enviadoEm", fieldType: "DATE_TIME", operator: "GT", value: enviadoEm }],
    });
  const bicos = context.records(BicoSchema);
  const nozzle = bicos.first({ match: { numero: numeroBico } });
  // The nozzle may sell another fuel by now, which must not get this price. Example for late
  // reports: one price was sent at 10:00, the next at 10:05 and carried out; if the first is
  // reported at 10:06, the nozzle keeps the second.
  if (nozzle?.produtoId === produtoId && !isOld({ numeroBico, produtoId }))
    bicos.update(nozzle.id!, { ...nozzle, precoAvista, precoAprazo } satisfies BicoJson);
  const fuel = context.records(ProdutoSchema).find(produtoId);
  // The count includes this command, already stored as carried out. With three nozzles it is 1, 2
  // and 3 in turn, so only the first report changes the product.
  const isFirst = commands(context).count({ match: { trocaId, situacao: "SITUACAO_EXECUTADO" } }) <= 1;
  if (fuel && isFirst && !isOld({ produtoId }))
    changeProduct(context, produtoId, { valorUnitario: precoAvista, precoVendaAprazo: precoAprazo ?? 0 });
}

rule(ComandoService.method.resultado, ({ id = "", executado = false, erro = "" }, caller) => {
  const context = agentContext(caller);
  return context.transaction(() => {
    const command = commands(context).find(id);
    if (!command) throw notFound("Este comando não existe.");
    // Ignore repeated reports; but a command that was carried out counts, even if it was taken for failed.
    if (command.situacao === "SITUACAO_EXECUTADO" || (command.situacao === "SITUACAO_ERRO" && !executado))
      return { comando: command };
    // Expired commands get here too, so a late report still replaces the assumed outcome with the
    // real one.
    const comando = changeCommand(context, command, {
      situacao: executado ? "SITUACAO_EXECUTADO" : "SITUACAO_ERRO",
      erro: executado ? "" : (erro || "A bomba recusou o comando.").slice(0, 300),
      concluidoEm: new Date().toISOString(),
    });
    // Must follow the status change, which `applyPrice` counts on.
    if (executado && comando.tipo === "TIPO_PRECO") applyPrice(context, comando);
    return { comando };
  });
});

/** Stores commands given at the pumps themselves, for history and boards. A repeated report adds nothing. */
rule(ComandoService.method.registra, ({ comando: told = {} }, caller) => {
  const context = agentContext(caller);
  // The agent's own id is what makes a repeated report recognizable; a report without one is
  // stored as a new command each time.
  const { id = newId(), tipo, erro = "", numeroBico = 0, numeroBomba = "" } = told;
  if (!tipo || tipo === "TIPO_UNSPECIFIED") throw invalid("Informe o comando.", "comando.tipo");
  return context.transaction(() => {
    const known = commands(context).find(id);
    if (known) return { comando: known };
    const nozzle = nozzles(context).find(({ numero }) => numero === numeroBico);
    if (!nozzle && !numeroBomba.trim()) throw invalid("Informe o bico ou a bomba.", "comando.numeroBico");
    const { limite, limiteValor, nivelPreco, precoAvista, precoAprazo } = told;
    // Created as already finished, so `due` never hands it back to the agent.
    const comando = commands(context).create(
      {
        ...{ tipo, limite, limiteValor, nivelPreco, precoAvista, precoAprazo, numeroBico },
        numeroBomba: numeroBomba.trim() || nozzle?.numBomba,
        produtoId: nozzle?.produtoId,
        produtoNome: nozzle?.produtoNome,
        situacao: erro ? "SITUACAO_ERRO" : "SITUACAO_EXECUTADO",
        erro: erro.slice(0, 300),
        concluidoEm: new Date().toISOString(),
      },
      id,
    );
    tellBoards(context, "comando", comando);
    return { comando };
  });
});

// Lists sent commands that still lack a result, without changing them. `pendentes` hands out a
// pump command just once, so an agent that lost it can get it again here until it expires.
rule(ComandoService.method.repassa, (_, caller) => {
  const context = agentContext(caller);
  endLate(context);
  return {
    comandos: commands(context).list({
      match: { situacao: "SITUACAO_ENVIADO" },
      orderBy: [{ fieldName: "createdAt" }],
    }),
  };
});
