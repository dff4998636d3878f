/** What customers leave to be repaired. */
import type { OrdemServicoJson } from "#schema/pedido/pedido_pb.js";

/** "Bicicleta Caloi Elite 1234"; "" where the order names none. */
export const machineName = ({ tipoObjetoNome, marcaNome, modelo, numeroSerie }: OrdemServicoJson = {}): string =>
  [tipoObjetoNome, marcaNome, modelo, numeroSerie].filter(Boolean).join(" ");
