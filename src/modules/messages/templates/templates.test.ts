/*
 * Pins down the labels of templates and channels, the import of a template from Meta and the
 * conversion of a text between channels. The functions are called directly with plain objects,
 * without a component or a server. The import test works on one choice object in a fixed order:
 * incomplete first, then completed in place, then turned into the request.
 */
import { expect, it, vi } from "vitest";
import {
  metaStateLabel,
  templateChannelIcon,
  templateChannelLabel,
  templateKindLabel,
} from "@/modules/messages/shared/templateTexts";
import { textForChannel } from "./channelText";
import { bodyParameters, importRequest, isComplete, metaTemplateText } from "./metaImport";

// The library is an empty object here, so a path that called one of its methods would throw.
vi.mock("dompurify", () => ({ default: {} }));

const official = "CHANNEL_WHATSAPP_OFFICIAL";

it.each([
  [{ channel: "CHANNEL_EMAIL", systemDefault: true, isDefault: true }, "Padrão do sistema (em uso)"],
  [{ channel: "CHANNEL_SMS" }, "Personalizado"],
  [{ channel: official, systemDefault: true }, "Texto sugerido do sistema · Ainda não enviado à Meta"],
  [
    { channel: official, isDefault: true, whatsappOfficial: { status: "APPROVED" } },
    "Personalizado (em uso) · Aprovado na Meta",
  ],
  [{ channel: official, whatsappOfficial: { approved: true } }, "Personalizado · Alteração não enviada à Meta"],
])("names the kind of %j", (template, label) => {
  expect(templateKindLabel(template)).toBe(label);
});

// An unknown code comes back unchanged, an empty channel becomes a dash, and an unknown channel
// still gets an icon.
it("shows what it does not know as it is", () => {
  expect([
    metaStateLabel({ status: "IN_APPEAL" }),
    templateChannelLabel("CHANNEL_FAX"),
    templateChannelLabel(""),
    templateChannelIcon("CHANNEL_FAX"),
  ]).toEqual(["IN_APPEAL", "CHANNEL_FAX", "-", "ri-send-plane-line"]);
});

it("imports a Meta template once every parameter and every button with a link has its variable", () => {
  // The body names "{{2}}" twice and before "{{1}}", so the expected list proves both the removal
  // of duplicates and the sorting by number.
  const template = {
    id: "7",
    name: "pronto",
    language: "pt_BR",
    status: "PAUSED",
    body: "{{2}} de {{1}}, {{2}}",
    buttonDetails: [{ text: "Oi" }, { text: "Ver", hasParameter: true }],
  };
  expect(metaTemplateText(template)).toBe("pronto (pt_BR) · Pausado pela Meta");
  expect(bodyParameters(template)).toEqual(["{{1}}", "{{2}}"]);
  const choice = { body: { "{{1}}": "{{a}}", "{{2}}": "{{b}}" }, buttons: {} as Record<number, string> };
  // Both body parameters are chosen, but the button at index 1 has a parameter and no choice yet.
  // The one at index 0 needs none.
  expect(isComplete(template, choice)).toBe(false);
  choice.buttons[1] = "{{c}}";
  expect(isComplete(template, choice)).toBe(true);
  // Each button keeps its place in buttonParams, so the one without a parameter sends an empty
  // string at index 0.
  expect(importRequest(template, choice, { eventType: "x", integrationId: "y" })).toEqual({
    eventType: "x",
    integrationId: "y",
    metaId: "7",
    bodyParams: ["{{a}}", "{{b}}"],
    buttonParams: ["", "{{c}}"],
  });
});

it.each([
  [
    "an e-mail's text on WhatsApp",
    "<p>Oi &amp; tchau</p><ul><li>a</li><li>b</li></ul>",
    "CHANNEL_EMAIL",
    "CHANNEL_SMS",
    "Oi & tchau\n\n• a\n• b",
  ],
  [
    "a text message as an e-mail",
    "1 < 2\nsim\n\nfim",
    "CHANNEL_SMS",
    "CHANNEL_EMAIL",
    "<p>1 &lt; 2<br>sim</p><p>fim</p>",
  ],
  ["a text on another text channel", "1 < 2", "CHANNEL_SMS", "CHANNEL_WHATSAPP", "1 < 2"],
])("keeps %s", (_, content, from, to, expected) => {
  expect(textForChannel(content, from, to)).toBe(expected);
});
