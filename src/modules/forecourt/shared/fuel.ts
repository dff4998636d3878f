/** What counts as fuel on a sales document, and how forecourt numbers are written. For client and gateway. */
import type { LmcVendaJson } from "#schema/lmc/lmc_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

export const litres3 = (value: number): number => Math.round(value * 1000) / 1000;

/** What a nozzle sold between two readings of its totaliser. */
export const soldBy = ({ abertura, fechamento, viradaEncerrante, afericao }: LmcVendaJson): number =>
  litres3(Number(fechamento ?? 0) - Number(abertura ?? 0) + Number(viradaEncerrante ?? 0) - Number(afericao ?? 0));

/** Lubricants and greases have codes of the same agency, which begin with 6, and fill no tank. */
export const isFuel = ({ codigoAnp }: { codigoAnp?: string }): boolean =>
  Boolean(codigoAnp && !codigoAnp.startsWith("6"));
export const isFuelLine = (line: PedidoProdutoJson): boolean => Boolean(line.postoNumBico) || isFuel(line);

export const fuelLitres = ({ produtos = [] }: PedidoJson): number =>
  litres3(produtos.filter(isFuelLine).reduce((sum, { quantidade }) => sum + Number(quantidade ?? 0), 0));

/** Gauges and pumps write tank 1 as "01". Pumps keep their zeros: 01 and 1 may be two of them. */
export const tankNumber = (given: unknown): string =>
  String(given ?? "")
    .trim()
    .replace(/^0+(?=\d)/, "");
