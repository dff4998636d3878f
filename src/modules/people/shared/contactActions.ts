/** The channels of a contact as buttons in a cell. */
import type { ContactJson } from "#schema/person/person_pb.js";
import { escapeHtml } from "@/core/format/html";

type ContactAction = "whatsapp" | "email" | "phone" | "sms";

/** What a button of the cell reports; as it stands, it is also the recipient of a message. */
export interface ContactActionDetail {
  action: ContactAction;
  personName: string;
  personEmail: string;
  personPhone: string;
}

/** Event that the cell raises; it reaches the screen around the list. */
const CONTACT_ACTION = "contact-action";

const actions: { action: ContactAction; text: string; icon: string; needs?: "email" | "phone" }[] = [
  // Needs no phone: the WhatsApp dialog asks for a missing number.
  { action: "whatsapp", text: "Mensagem por WhatsApp", icon: "ri-whatsapp-line" },
  { action: "email", text: "E-mail", icon: "ri-mail-line", needs: "email" },
  { action: "phone", text: "Ligar", icon: "ri-phone-line", needs: "phone" },
  { action: "sms", text: "SMS", icon: "ri-message-2-line", needs: "phone" },
];

export const contactActionsHtml = (contact: ContactJson): string => {
  const buttons = actions.map(({ action, text, icon, needs }) => {
    const missing = !needs || contact[needs] ? "" : " disabled";
    return `<button type="button" data-action="${action}" title="${escapeHtml(text)}" aria-label="${escapeHtml(text)}"${missing}><i class="${icon}" aria-hidden="true"></i></button>`;
  });
  return `<span class="contact-actions">${buttons.join("")}</span>`;
};

/** Raises the event for a click on one of the buttons. */
export function reportContactAction(event: Event, contact: ContactJson, personName = ""): void {
  const button = (event.target as Element).closest<HTMLElement>("[data-action]");
  if (!button) return;
  event.stopPropagation();
  const action = button.dataset.action as ContactAction;
  const detail: ContactActionDetail = {
    action,
    personName,
    personEmail: contact.email ?? "",
    personPhone: contact.phone ?? "",
  };
  button.dispatchEvent(new CustomEvent(CONTACT_ACTION, { bubbles: true, detail }));
}

/** Where the browser takes the user for an action; nothing for a contact without that address. */
export function addressOfAction({ action, personEmail, personPhone }: ContactActionDetail): string | undefined {
  if (action === "email") return personEmail ? `mailto:${personEmail}` : undefined;
  const scheme = { phone: "tel:", sms: "sms:", whatsapp: undefined }[action];
  return scheme && personPhone ? scheme + personPhone : undefined;
}

/** What is known about a contact: confirmed with a code, or answered for by a user. */
export function proofText({ emailVerifiedAt, phoneVerifiedAt, emailVouch, phoneVouch }: ContactJson): string {
  const confirmed = [...(emailVerifiedAt ? ["E-mail"] : []), ...(phoneVerifiedAt ? ["Telefone"] : [])];
  if (confirmed.length) return `✓ ${confirmed.join(" e ")}`;
  return emailVouch || phoneVouch ? "• Garantido" : "—";
}
