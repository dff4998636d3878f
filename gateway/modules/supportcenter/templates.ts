/** Templates that Meta has approved: all that gets through once a customer has been silent for a day. */
import type { Context } from "../../core/context.ts";
import { templateFor } from "../messages/shared/chosenTemplate.ts";

/** Refuses a template that Meta does not know or has not approved. */
export async function checkTemplate(context: Context, name = "", language = ""): Promise<void> {
  if (name) await templateFor(context, { eventType: "", channel: "CHANNEL_WHATSAPP_OFFICIAL", name, language });
}
