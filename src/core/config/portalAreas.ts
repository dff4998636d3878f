/** The areas of the customer portal. One table for the pages, the settings and the gateway, which refuses hidden ones. */
import type { PortalSettingsJson } from "#schema/config/portal_pb.js";

type Flag = {
  [Key in keyof PortalSettingsJson]-?: NonNullable<PortalSettingsJson[Key]> extends boolean ? Key : never;
}[keyof PortalSettingsJson];

export interface PortalArea {
  caption: string;
  /** The setting that hides the area. */
  hide?: Flag;
  /** The setting that hides the area's past documents. */
  hideHistory?: Flag;
}

export const portalAreas = {
  orders: { caption: "Pedidos", hide: "hideOrders", hideHistory: "hideOrdersHistory" },
  serviceOrders: { caption: "Ordens de serviço", hide: "hideServiceOrders", hideHistory: "hideServiceOrdersHistory" },
  contracts: { caption: "Contratos", hide: "hideContracts", hideHistory: "hideContractsHistory" },
  carteirinha: { caption: "Carteirinha", hide: "hideCarteirinha", hideHistory: "hideCarteirinhaHistory" },
  finance: { caption: "Contas a pagar", hide: "hideFinance" },
  receipts: { caption: "Pagamentos feitos", hide: "hideReceipts" },
  authorizations: { caption: "Autorizações", hide: "hideAuthorizations", hideHistory: "hideAuthorizationsHistory" },
  partnerships: { caption: "Convênios" },
  scheduling: { caption: "Agendamento", hide: "hideScheduling" },
  myAgenda: { caption: "Minha agenda" },
  fleet: { caption: "Frota", hide: "hideFleet" },
  support: { caption: "Atendimento", hide: "hideSupport" },
} as const satisfies Record<string, PortalArea>;

export type PortalAreaKey = keyof typeof portalAreas;

const areaOf = (key: string): PortalArea | undefined =>
  Object.hasOwn(portalAreas, key) ? portalAreas[key as PortalAreaKey] : undefined;

export function isAreaOpen(settings: PortalSettingsJson, key: string): boolean {
  const area = areaOf(key);
  return Boolean(area) && !(area!.hide && settings[area!.hide]);
}

/** Whether the area also shows past documents, beside pending ones and the newest. */
export function showsHistory(settings: PortalSettingsJson, key: string): boolean {
  const flag = areaOf(key)?.hideHistory;
  return !(flag && settings[flag]);
}

/** Pages that belong to no area, beside those of the areas; how often each is opened is counted. */
const otherPages: Readonly<Record<string, string>> = { home: "Início", profile: "Meus dados" };

export const isPortalPage = (key: string): boolean => Boolean(areaOf(key)) || Object.hasOwn(otherPages, key);
export const portalPageCaption = (key: string): string => areaOf(key)?.caption ?? otherPages[key] ?? key;
