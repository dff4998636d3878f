/*
 * Describes the fields of portal users and of two customer requests: captions, formats and
 * choices, kept apart from any form or grid. Each table names its message under OF, and satisfies
 * checks it against the generated JSON type while keeping the exact literal types.
 */
import type { CreateAppointmentRequestJson, CreateServiceOrderRequestJson } from "#schema/portal/portal_pb.js";
import type { PortalUserJson } from "#schema/portal/users_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { formatDocument } from "../../../core/format/text.ts";

/**
 * The values are what a record stores and the labels what people read; portalUserFields offers
 * them as the choices for status.
 */
export const portalStatuses = [
  { value: "active", label: "Ativo" },
  { value: "invited", label: "Convidado" },
  { value: "waiting", label: "Aguarda aprovação" },
  { value: "blocked", label: "Bloqueado" },
  { value: "inactive", label: "Inativo" },
] as const;

export const portalUserFields = {
  [OF]: "portal.PortalUser",
  name: { caption: "Cliente" },
  email: { caption: "E-mail" },
  cpfCnpj: { caption: "CPF/CNPJ", show: formatDocument },
  status: { caption: "Situação", options: portalStatuses },
  lastAccessAt: { caption: "Último acesso", type: "datetime" },
  invitedAt: { caption: "Convite enviado em", type: "datetime" },
} satisfies Fields<PortalUserJson>;

/** What customers ask for. */
export const serviceRequestFields = {
  [OF]: "portal.CreateServiceOrderRequest",
  objeto: { caption: "Para qual equipamento ou lugar" },
  descricao: { caption: "O que você precisa" },
} satisfies Fields<CreateServiceOrderRequestJson>;

/**
 * Only the note is described here; other parts of the request have no caption in this table.
 */
export const appointmentFields = {
  [OF]: "portal.CreateAppointmentRequest",
  notes: { caption: "Observação" },
} satisfies Fields<CreateAppointmentRequestJson>;
