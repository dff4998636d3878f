/** Commands for the pumps. They expire, since a late one would serve the next customer. */
import { ComandoSchema, type ComandoJson } from "#schema/comando/comando_pb.js";
import type { Context } from "../../core/context.ts";
import { tellBoards } from "./agent.ts";
import { nozzles } from "./shared/fuels.ts";

/** Seconds after which a command for a pump expires, before or after it was sent. */
const PUMP_SECONDS = 30;
const OPEN = ["SITUACAO_PENDENTE", "SITUACAO_ENVIADO"] as const;

export const commands = (context: Context) => context.records(ComandoSchema);

export function changeCommand(context: Context, command: ComandoJson, change: ComandoJson): ComandoJson {
  const changed = commands(context).update(command.id!, { ...command, ...change }, { version: false });
  tellBoards(context, "comando", changed);
  return changed;
}

const open = (context: Context): ComandoJson[] =>
  commands(context).list({ match: { situacao: [...OPEN] }, orderBy: [{ fieldName: "createdAt" }] });

/** Ends expired commands; price changes wait. */
export function endLate(context: Context): void {
  const limit = Date.now() - PUMP_SECONDS * 1000;
  for (const command of open(context)) {
    if (command.tipo === "TIPO_PRECO" || Date.parse(command.createdAt!) > limit) continue;
    const isSent = command.situacao === "SITUACAO_ENVIADO";
    changeCommand(context, command, {
      situacao: "SITUACAO_EXPIRADO",
      erro: isSent
        ? "O agente recebeu o comando e não disse se o executou. Confira a bomba."
        : "O agente não buscou o comando a tempo.",
      concluidoEm: new Date().toISOString(),
    });
  }
}

export function endCommands(context: Context, erro: string): void {
  for (const command of open(context)) end(context, command, erro);
}

const end = (context: Context, command: ComandoJson, erro: string) =>
  changeCommand(context, command, { situacao: "SITUACAO_EXPIRADO", erro, concluidoEm: new Date().toISOString() });

/** Updates pending price changes when nozzles changed their fuel meanwhile. */
function followFuel(context: Context): void {
  const prices = open(context).filter(({ tipo, aplicarEm }) => tipo === "TIPO_PRECO" && isDue(aplicarEm));
  if (!prices.length) return;
  const registered = nozzles(context);
  for (const command of prices) {
    const nozzle = registered.find(({ numero }) => numero === command.numeroBico);
    if (nozzle?.produtoId !== command.produtoId)
      end(context, command, `O bico ${command.numeroBico} não vende mais ${command.produtoNome}.`);
  }
  // Add nozzles that sell the fuel only since then.
  for (const [trocaId, [first]] of Map.groupBy(prices, (command) => command.trocaId)) {
    if (!first!.aplicarEm) continue;
    const named = new Set(
      commands(context)
        .list({ match: { trocaId } })
        .map(({ numeroBico }) => numeroBico),
    );
    const { id: _, fields: _fields, enviadoEm: _sent, ...price } = first!;
    for (const { numero, numBomba, produtoId } of registered)
      if (produtoId === price.produtoId && !named.has(numero))
        tellBoards(
          context,
          "comando",
          commands(context).create({
            ...price,
            numeroBico: numero,
            numeroBomba: numBomba,
            situacao: "SITUACAO_PENDENTE",
          }),
        );
  }
}

const isDue = (aplicarEm: string | undefined): boolean => !aplicarEm || Date.parse(aplicarEm) <= Date.now();

/** The commands to send to the agent now; of several due prices of a nozzle only the last one. */
export function due(context: Context): ComandoJson[] {
  endLate(context);
  followFuel(context);
  const ready = open(context).filter(({ aplicarEm }) => isDue(aplicarEm));
  const when = ({ aplicarEm, createdAt = "" }: ComandoJson) => Date.parse(aplicarEm || createdAt);
  const last = new Map<number, ComandoJson>();
  for (const command of ready.filter(({ tipo }) => tipo === "TIPO_PRECO")) {
    const known = last.get(command.numeroBico!);
    if (!known || when(command) >= when(known)) last.set(command.numeroBico!, command);
  }
  return ready.flatMap((command) => {
    if (command.tipo === "TIPO_PRECO" && last.get(command.numeroBico!) !== command) {
      end(context, command, "Um preço mais novo tomou o lugar deste.");
      return [];
    }
    // Never send a pump command twice. A price is sent again, since the answer may have been lost.
    if (command.situacao === "SITUACAO_ENVIADO" && command.tipo !== "TIPO_PRECO") return [];
    return [
      command.situacao === "SITUACAO_ENVIADO"
        ? command
        : changeCommand(context, command, { situacao: "SITUACAO_ENVIADO", enviadoEm: new Date().toISOString() }),
    ];
  });
}
