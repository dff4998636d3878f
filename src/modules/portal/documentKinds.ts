/** What the list and the page of a document differ in, by its kind. */
import type { PortalAreaKey } from "@/core/config/portalAreas";
import { formatDatetime } from "@/core/format/dates";
import type { DateValue } from "@/core/format/dates";
import { formataDinheiro } from "@/core/format/numbers";
import type { ListDocumentsRequestJson } from "#schema/portal/portal_pb.js";
import type { Page } from "./portalPagedList";
import { PortalService, type Raw } from "./PortalService";

export type DocumentKind = Extract<PortalAreaKey, "orders" | "serviceOrders" | "contracts" | "authorizations">;

interface Kind {
  path: string;
  singular: string;
  empty: string;
  list: (query: ListDocumentsRequestJson) => Promise<Page<Raw & { id: string }>>;
  get: (id: string) => Promise<Raw & { id: string }>;
  print?: (id: string) => Promise<string>;
}

export const documentKinds: Record<DocumentKind, Kind> = {
  orders: {
    path: "/portal/pedidos",
    singular: "Pedido",
    empty: "Seus pedidos aparecem aqui.",
    list: (query) => PortalService.listOrders(query),
    get: PortalService.getOrder,
    print: PortalService.printOrder,
  },
  serviceOrders: {
    path: "/portal/os",
    singular: "Ordem de serviço",
    empty: "Suas ordens de serviço aparecem aqui.",
    list: (query) => PortalService.listServiceOrders(query),
    get: PortalService.getServiceOrder,
    print: PortalService.printServiceOrder,
  },
  contracts: {
    path: "/portal/contratos",
    singular: "Contrato",
    empty: "Seus contratos aparecem aqui.",
    list: (query) => PortalService.listContracts(query),
    get: PortalService.getContract,
  },
  authorizations: {
    path: "/portal/autorizacoes",
    singular: "Autorização",
    empty: "Suas autorizações aparecem aqui.",
    list: (query) => PortalService.listAuthorizations(query),
    get: PortalService.getAuthorization,
    print: PortalService.printAuthorization,
  },
};

export const money = (value: unknown): string => formataDinheiro(value);
export const day = (value: DateValue): string => formatDatetime(value, "DD/MM/YYYY");

export interface State {
  label: string;
  variant: string;
}

/** A document that is pending may be paid already, such as an order that is still to be delivered. */
export function stateOf({ situacao, divida = 0, etapa }: Raw): State {
  if (situacao === "CANCELADO") return { label: "Cancelado", variant: "danger" };
  if (situacao === "FECHADO") return { label: "Concluído", variant: "success" };
  return divida > 0
    ? { label: etapa || "A pagar", variant: "warning" }
    : { label: etapa || "Em andamento", variant: "neutral" };
}
