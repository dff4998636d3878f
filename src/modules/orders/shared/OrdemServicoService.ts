import { PedidoService } from "./PedidoService";

export class OrdemServicoService extends PedidoService {
  constructor() {
    super("os");
  }
}
