import { expect, it, vi } from "vitest";
import { faultOf, htmlOf, type QuickSend, type QuickSendServices, runQuickSend } from "./quickSend";

vi.mock("@/modules/marketing/shared/CreativeService", () => ({
  creativeChannels: [{ value: "email", text: "E-mail" }],
}));

const contact = (id: string, more = {}) => ({
  id,
  name: id,
  email: `${id}@x.example`,
  phone: "",
  status: "active",
  _kept: true,
  ...more,
});
const base: QuickSend = {
  channel: "email",
  subject: "Oferta",
  content: "Oi",
  integrationId: "conta",
  contacts: [],
  recipients: "a@x.example",
};
const segment = { id: "s", name: "Clientes" };

it.each<[string, Partial<QuickSend>, string | undefined]>([
  ["no channel", { channel: "", subject: "" }, "Escolha o canal de envio."],
  ["an e-mail without a subject", { subject: " ", content: "" }, "Informe o assunto do e-mail."],
  ["nothing to say", { content: " ", integrationId: "" }, "Escolha um criativo ou escreva o conteúdo da mensagem."],
  ["no account", { integrationId: "", recipients: "" }, "Selecione a conta remetente para o envio."],
  [
    "contacts without an e-mail",
    { segment, contacts: [contact("a", { email: "" }), contact("b", { _kept: false })] },
    "Nenhum contato selecionado possui e-mail.",
  ],
  [
    "contacts without a phone",
    { channel: "sms", segment, contacts: [contact("a")] },
    "Nenhum contato selecionado possui telefone.",
  ],
  ["no recipient", { recipients: " \n " }, "Escolha uma lista ou segmento, ou informe os destinatários manualmente."],
  ["wrong addresses", { recipients: "a@x.example\nb@\nc" }, "Destinatários inválidos: b@, c"],
  ["wrong numbers", { channel: "whatsapp", recipients: "(31) 98888-7777; 123" }, "Destinatários inválidos: 123"],
  ["nothing wrong", {}, undefined],
])("finds %s", (_, change, fault) => {
  expect(faultOf({ ...base, ...change })).toBe(fault);
});

it("writes a typed text as one paragraph", () => {
  expect(htmlOf("1 < 2\n\nsim")).toBe("<p>1 &lt; 2<br>sim</p>");
});

/** Services that answer what is created with an id, and note it. */
function fakeServices({ refuse = "" } = {}) {
  const made: Record<string, Record<string, unknown>> = {};
  const service = (entityKey: string) => ({
    entityKey,
    collectionPath: `/${entityKey}`,
    POST: async (_path: string, body: Record<string, Record<string, unknown>>) => {
      made[entityKey] = body[entityKey]!;
      return { data: { ...body[entityKey], id: entityKey === refuse ? "" : entityKey } };
    },
    getRecordFromResponse: ({ data }: { data: object }) => data,
    dispatchCampaign: vi.fn(async () => ({})),
    hasGoneOut: vi.fn(async () => false),
  });
  const services = { creatives: service("creative"), segments: service("segment"), campaigns: service("campaign") };
  return { made, services: services as unknown as QuickSendServices };
}

it("makes a creative, a list and a campaign of a typed text, and starts it", async () => {
  const { made, services } = fakeServices();
  await runQuickSend({ ...base, recipients: "a@x.example\n\n b@x.example " }, services, "agora");
  expect(made.creative).toEqual({
    name: "Envio rápido agora",
    templateType: "email",
    tags: ["envio-rapido"],
    htmlContent: "<p>Oi</p>",
  });
  expect(made.segment).toMatchObject({
    kind: "list",
    description: "Criado pelo envio rápido com destinatários manuais",
    contacts: [
      {
        id: expect.stringMatching(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/),
        name: "a@x.example",
        email: "a@x.example",
        phone: "",
      },
      { name: "b@x.example" },
    ],
  });
  expect(made.campaign).toEqual({
    name: "Envio rápido — Envio rápido agora — agora",
    channel: "email",
    segmentId: "segment",
    creativeId: "creative",
    subject: "Oferta",
    integrationId: "conta",
    dispatchMode: "manual",
    trackOpens: true,
  });
  expect(services.campaigns.dispatchCampaign).toHaveBeenCalledWith("campaign");
});

it("uses a whole segment as it is, and makes a list of what is left of it", async () => {
  const creative = { id: "c", name: "Natal" };
  const whole = fakeServices();
  await runQuickSend({ ...base, creative, segment, contacts: [contact("a")] }, whole.services, "agora");
  expect([whole.made.segment, whole.made.creative, whole.made.campaign.segmentId]).toEqual([undefined, undefined, "s"]);
  const part = fakeServices();
  await runQuickSend(
    { ...base, creative, segment, contacts: [contact("a"), contact("b", { _kept: false })] },
    part.services,
    "agora",
  );
  expect(part.made.segment).toMatchObject({
    description: "Criado pelo envio rápido a partir do segmento Clientes",
    contacts: [{ id: "a" }],
  });
  expect(JSON.stringify(part.made.segment)).not.toContain("_kept");
});

it("is one campaign, however often its start is tried, until it says something else", async () => {
  const { services } = fakeServices();
  const post = vi.spyOn(services.campaigns, "POST");
  const begun = new Map();
  const lost = new Error("Sem resposta");
  vi.mocked(services.campaigns.dispatchCampaign).mockRejectedValueOnce(lost).mockRejectedValueOnce(lost);
  await expect(runQuickSend(base, services, "1", begun)).rejects.toBe(lost);
  // The answer alone was lost.
  vi.mocked(services.campaigns.hasGoneOut).mockResolvedValueOnce(true);
  await runQuickSend(base, services, "2", begun);
  expect(post).toHaveBeenCalledTimes(1);
  await runQuickSend({ ...base, content: "Outra" }, services, "3", begun);
  expect(post).toHaveBeenCalledTimes(2);
});

it("stops when the server creates nothing", async () => {
  const { made, services } = fakeServices({ refuse: "segment" });
  await expect(runQuickSend(base, services, "agora")).rejects.toMatchObject({
    message: "Não foi possível criar a lista do envio rápido.",
  });
  expect(made.campaign).toBeUndefined();
});
