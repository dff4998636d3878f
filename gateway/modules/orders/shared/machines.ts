/** What customers leave to be repaired. */
import type { OrdemServicoJson } from "#schema/pedido/pedido_pb.js";
import { plateOf } from "../../../../src/core/format/text.ts";

/** "Bicicleta Caloi Elite 1234"; "" where the order names none. */
export const machineName = ({ tipoObjetoNome, marcaNome, modelo, numeroSerie }: OrdemServicoJson = {}): string =>
  [tipoObjetoNome, marcaNome, modelo, numeroSerie].filter(Boolean).join(" ");

/** What tells one machine from all others. Where it has no number, people write "S/N" or "000". */
export const numbersOf = ({ numeroSerie, chassi }: OrdemServicoJson = {}): string[] =>
  [numeroSerie, chassi].map(plateOf).filter((number) => number.length > 3 && /[1-9]/.test(number));
