/** The pages of the portal, each of them there while its area is open to the customer. */
import { portalAreas, type PortalAreaKey } from "@/core/config/portalAreas";
import type { Raw } from "./records";

/**
 * Each row ties an area to the address of its list page. `visitedPage` compares `path` as it
 * stands and then with a slash added, so it must not end in a slash itself.
 */
interface PortalPage {
  area: PortalAreaKey;
  path: string;
  icon: string;
}

/**
 * The paths repeat those in `publicRoutes.ts` and have to change together with them. `visitedPage`
 * takes the first row that fits: `/portal/pedidos/7` begins with `/portal/pedidos/` and counts as
 * `orders`, while a path that fits no row falls through to `profile` or `home`.
 */
export const portalPages: readonly PortalPage[] = [
  { area: "orders", path: "/portal/pedidos", icon: "ri-shopping-bag-3-line" },
  { area: "serviceOrders", path: "/portal/os", icon: "ri-tools-line" },
  { area: "contracts", path: "/portal/contratos", icon: "ri-file-text-line" },
  { area: "carteirinha", path: "/portal/carteirinha", icon: "ri-bank-card-line" },
  { area: "partnerships", path: "/portal/convenios", icon: "ri-heart-pulse-line" },
  { area: "authorizations", path: "/portal/autorizacoes", icon: "ri-shield-check-line" },
  { area: "finance", path: "/portal/contas", icon: "ri-bill-line" },
  { area: "receipts", path: "/portal/pagamentos", icon: "ri-checkbox-circle-line" },
  { area: "scheduling", path: "/portal/agendamento", icon: "ri-calendar-check-line" },
  { area: "myAgenda", path: "/portal/minha-agenda", icon: "ri-calendar-schedule-line" },
  { area: "fleet", path: "/portal/frota", icon: "ri-car-line" },
  { area: "support", path: "/portal/atendimento", icon: "ri-chat-3-line" },
];

/** The name that the company gave the area. */
export const areaName = (sections: Raw, area: PortalAreaKey): string =>
  sections[`${area}Name`] || portalAreas[area].caption;
