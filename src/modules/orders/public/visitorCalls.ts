import { PublicPedidoService as calls } from "#schema/pedido/public_calls.js";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** Pages for customers: their calls carry no session, also where one of the staff looks at them. */
export const visitor = new ServiceTransport({ getHeaders: () => ({}) });
export { calls };
