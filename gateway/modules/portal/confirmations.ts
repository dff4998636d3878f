/**
 * Requests without an account, which take effect only when the owner of the CPF confirms them. Anybody can type a CPF: it must reveal nothing
 * about its owner, and do nothing in his name.
 */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PublicRequestViewJson } from "#schema/portal/portal_pb.js";
import { isWithinPace } from "../../core/access/attempts.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { greeting, sendMail } from "../../core/outbox.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import type { Store } from "../../core/store.ts";
import { orders } from "../orders/shared/orders.ts";
import { provenAddress } from "../people/shared/contacts.ts";
import { publicView } from "./shared/views.ts";
import { enter, personFor, type Applicant } from "./visitors.ts";

const MINUTES = 60;
const MOST_LINKS = 5;

interface Asked<Wish> {
  /** Id of the request, which is the same however often its link is opened. */
  id: string;
  wish: Wish;
  applicant: Applicant;
}

const MADE = "gateway.PortalConfirmed";

interface Question {
  subject: string;
  /** Text of the message: what was requested with the CPF, and what confirming does. */
  text: string;
  action: string;
  /** Name of the URL parameter for the token, and the agreement that the page shows. */
  tokenName: string;
  agreementId?: string;
}

/** Sends the link to the address that the company knows. The answer on the page is always the same, so that it reveals nothing. */
export function askOwner<Wish extends object>(
  context: Context,
  purpose: string,
  wish: Wish,
  applicant: Applicant,
  { subject, text, action, tokenName, agreementId = "" }: Question,
): PublicRequestViewJson {
  const { cpfCnpj } = applicant;
  const known = context.records(PersonSchema).first({ match: { cpfCnpj } });
  const email = known ? provenAddress(context, known, "email") : applicant.email;
  const to = email || (known && provenAddress(context, known, "phone"));
  if (to && isWithinPace(`${purpose} ${context.orgId} ${cpfCnpj}`, MOST_LINKS, { minutes: MINUTES }))
    context.transaction(() => {
      const asked: Asked<Wish> = { id: newId(), wish, applicant };
      const token = makeLink(context, purpose, { ...asked } as unknown as JsonObject, { days: MINUTES / 24 / 60 });
      // Name the company in the link: its owner may never have opened the portal.
      const { identification: empresa = "" } = context.orgs.get(context.orgId);
      const query = new URLSearchParams({ empresa, convenio: agreementId, [tokenName]: token });
      context.afterwards(() =>
        sendMail(context, {
          to,
          ...(!email && { channel: "SMS" }),
          subject,
          text: `${greeting(known?.name ?? applicant.name)}.\n\n${text}\n\nSe não foi, ignore esta mensagem. O link vale por ${MINUTES} minutos.`,
          action: { text: action, path: `/portal/convenios?${query}` },
        }),
      );
    });
  return { awaitsConfirmation: true };
}

/** Carries out the confirmed request, once; opening the link again shows the same result. */
export function confirmed<Wish extends object>(
  store: Store,
  purpose: string,
  token: string | undefined,
  area: string,
  make: (entered: ReturnType<typeof enter>, person: PersonJson, wish: Wish) => PedidoJson,
): PublicRequestViewJson {
  const { context: company, data } = openLink<Asked<Wish>>(store, purpose, token);
  const entered = enter(store, company.orgId, area);
  const { context } = entered;
  const { id, wish, applicant } = data;
  return context.transaction(() => {
    const made = store.get(MADE, context.orgId, id)?.data.orderId;
    if (made) return publicView(context, orders(context).get(String(made)));
    const order = make(entered, personFor(context, applicant), wish);
    store.put(MADE, context.orgId, { id, data: { orderId: order.id! } });
    return publicView(context, order);
  });
}
