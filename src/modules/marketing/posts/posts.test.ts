/*
 * Exercises the post helpers and the SocialPostService they rest on, mostly by comparing labels
 * and records with fixed examples. Every test starts with a new Pinia and builds the service or
 * brief it needs. The copy test replaces the service's reading and calling methods with spies, so
 * it can inspect what would be sent. The tests of limits, merging and media work on the service's
 * open record and read the result back from there.
 */
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { PublicationStatusJson } from "#schema/socialpost/socialpost_pb.js";
import { SocialPostService } from "../shared/SocialPostService";
import { type AiBrief, buildTagsFromAiForm, generationSummaryLabel, newBrief, withAgent } from "./aiBrief";
import { formatAuditTimestamp } from "./auditTimestamp";
import { contentCounters, getCompareContentParts, stripCharOverflow } from "./counters";
import { limitFaults } from "./limits";
import { buildLinkedInFallbackAccounts } from "./linkedInAccounts";

// The new Pinia is active before the test body runs, so stores used there start empty.
beforeEach(() => setActivePinia(createPinia()));
/**
 * The changes are spread last, so an explicit null or empty string also replaces a default.
 */
const brief = (changes: Partial<AiBrief>): AiBrief => ({ ...newBrief(), ...changes });

// Each row pairs a mix of publication states with the one label expected for the post. A cancelled
// publication does not make a published post partial, a failed one does, and one still scheduled
// turns the label into a count.
it.each<[string[], string]>([
  [["CANCELLED", "UNPUBLISHED"], "Rascunho"],
  [["PUBLISHED", "CANCELLED"], "Publicado"],
  [["PUBLISHED", "FAILED"], "Parcialmente publicado"],
  [["REMOVED"], "Falhou"],
  [["PUBLISHED", "PUBLISHED", "SCHEDULED"], "Publicado em 2 de 3"],
  [["PUBLISHING", "SCHEDULED"], "Publicando"],
  [["DRAFT", "SCHEDULED"], "Agendado"],
])("publications %j make the post %s", (states, label) => {
  // The composed name is a plain string to TypeScript, hence the cast to the enum type.
  const publications = states.map((state) => ({ status: `PUBLICATION_STATUS_${state}` as PublicationStatusJson }));
  expect(new SocialPostService().getPostSituation({ publications }).label).toBe(label);
});

it("says in links where visitors come from", () => {
  const { buildUtmLink } = new SocialPostService();
  // The utm_source already in the address is replaced, not doubled. In the campaign name a run of
  // accented letters, spaces or signs becomes one hyphen, and none is left at the end.
  expect(buildUtmLink("https://x.example/a?utm_source=y", "Promoção de Verão 2025!", "SOCIAL_NETWORK_LINKEDIN")).toBe(
    "https://x.example/a?utm_source=orbiva&utm_medium=social&utm_campaign=promo-o-de-ver-o-2025&utm_content=linkedin",
  );
  // Text that is no address comes back unchanged, so a half-typed link must not throw.
  expect([buildUtmLink("não é endereço"), buildUtmLink("")]).toEqual(["não é endereço", ""]);
});

it("counts a caption with its hashtags: 2,190 characters and two tags are four too many", () => {
  const post = {
    content: "a".repeat(2190),
    hashtags: ["cafe", "#serra"],
    publications: [{ network: "SOCIAL_NETWORK_INSTAGRAM" as const }],
  };
  // The ring is expected full, 94.25 drawn and 0.00 left, because the fill is capped at 1 although
  // the text is over.
  expect(contentCounters(post, post.publications, null)).toMatchObject([
    { overLimit: true, valueLabel: "4 acima do limite", ringDashArray: "94.25 0.00" },
  ]);
  // The same post has no overflow here, as hashtags are not counted; 2210 characters of content
  // alone are 10 over 2200.
  expect([stripCharOverflow(post), stripCharOverflow({ ...post, content: "a".repeat(2210) })]).toEqual([
    "",
    "10 acima do Instagram",
  ]);
  expect(getCompareContentParts("a".repeat(282), "SOCIAL_NETWORK_X").map(({ text }) => text.length)).toEqual([280, 2]);
});

it("says for each network what the post has too much of", () => {
  const service = new SocialPostService();
  // Eleven pictures exceed both Instagram's 10 and X's 4, while the 300 characters below exceed
  // only X's 280.
  const medias = Array.from({ length: 11 }, () => ({ url: "u" }));
  service.setRecord({ ...service.getModel(), content: "a".repeat(300), medias });
  const linesFor = (network: "X" | "INSTAGRAM") =>
    limitFaults(service, { network: `SOCIAL_NETWORK_${network}` }).map(({ line }) => line);
  expect(linesFor("INSTAGRAM")).toEqual(["Instagram: 11 mídias, o limite é 10"]);
  expect(linesFor("X")).toEqual(["X: 11 mídias, o limite é 4", "X: 300 caracteres, o limite é 280"]);
});

it("copies a post as a draft without dates and figures, and leaves the open one alone", async () => {
  const service = new SocialPostService();
  // The open post has another id than the copied one, so the last check can tell whether copying
  // touched it.
  service.setRecord({ ...service.getModel(), id: "open", content: "digitado" });
  const publication = {
    id: "p",
    network: "SOCIAL_NETWORK_X" as const,
    accountName: "@a",
    status: "PUBLICATION_STATUS_PUBLISHED" as const,
    scheduledAt: "2026-01-01T00:00:00Z",
    likes: 9,
  };
  // The stored post carries what a copy must shed: an approval, a published state, a date, likes
  // and a media id. Its title of 100 characters forces shortening.
  vi.spyOn(service, "crudGet").mockResolvedValue({
    id: "a",
    title: "x".repeat(100),
    approvalStatus: "APPROVAL_STATUS_APPROVED",
    publications: [publication],
    medias: [{ id: "m", url: "u" }],
  });
  const call = vi.spyOn(service, "call").mockResolvedValue({ socialPost: {} } as never);
  await service.clonaPost("a");
  // The second argument of the last call holds the request, which is where the copy can be seen.
  const { socialPost } = call.mock.lastCall![1] as { socialPost: Record<string, unknown> };
  // The title keeps 92 characters, so that with the 8 of " (cópia)" it is 100 long again. The
  // media's id is emptied and its position starts at 1.
  expect(socialPost).toMatchObject({
    title: `${"x".repeat(92)} (cópia)`,
    approvalStatus: "APPROVAL_STATUS_PENDING",
    medias: [{ id: "", url: "u", position: 1 }],
    publications: [{ accountName: "@a", status: "PUBLICATION_STATUS_DRAFT", likes: 0, scheduledAt: undefined }],
  });
  expect(service.record).toMatchObject({ id: "open", content: "digitado" });
});

it("keeps what is typed when a newer state of the post comes", () => {
  const service = new SocialPostService();
  const publications = [
    { id: "p", network: "SOCIAL_NETWORK_X" as const, status: "PUBLICATION_STATUS_SCHEDULED" as const },
  ];
  // Setting the record gives the stored state; the assignment after it stands for typing that has
  // not been saved.
  service.setRecord({ ...service.getModel(), id: "a", content: "antes", publications });
  service.record.content = "digitado";
  // The newer state brings the old content along with a new status and rate. Only the content
  // differs from what is typed, so that is the field that must survive.
  service.take({
    id: "a",
    content: "antes",
    status: "POST_STATUS_PUBLISHED",
    engagementRate: 0.06,
    publications: [{ ...publications[0], status: "PUBLICATION_STATUS_PUBLISHED" }],
  });
  expect(service.record).toMatchObject({
    content: "digitado",
    engagementRate: 0.06,
    publications: [{ status: "PUBLICATION_STATUS_PUBLISHED" }],
  });
  // Taking the newer state must not make the typed text count as saved.
  expect(service.recordChanged()).toBe(true);
  // A state with another id must leave the open post as it is.
  service.take({ id: "other", content: "de outro" });
  expect(service.record.content).toBe("digitado");
});

it("edits media in the post, each with an id of its own", async () => {
  const service = new SocialPostService();
  const { mediaSchema } = service;
  // Calling setRecord without an argument starts a blank media, and crudCreate adds it to the
  // post's list.
  for (const url of ["a", "b"]) {
    mediaSchema.setRecord();
    Object.assign(mediaSchema.record, { url, mediaType: "VIDEO" });
    await mediaSchema.crudCreate();
  }
  // The short "VIDEO" is turned into both the number and the full enum name, and the thumbnail
  // falls back to the url.
  expect(service.record.medias).toMatchObject([
    { url: "a", thumbnailUrl: "a", mediaType: 2, type: "MEDIA_TYPE_VIDEO", position: 1 },
    { url: "b", position: 2 },
  ]);
  // Deleting works on the media set as current. Without distinct ids the second media could be hit
  // as well.
  mediaSchema.setRecord(service.record.medias![0]);
  await mediaSchema.crudDelete();
  expect(service.record.medias!.map(({ url }) => url)).toEqual(["b"]);
});

it("tells a brief in short", () => {
  // The objective's tag ends at the semicolon, and the unspecified network yields no tag.
  expect(
    buildTagsFromAiForm(
      brief({
        objective: "Aumentar as vendas de verão; foco em jovens, com humor",
        platforms: ["SOCIAL_NETWORK_UNSPECIFIED", "SOCIAL_NETWORK_X"],
      }),
    ),
  ).toEqual(["aumentar as vendas de verão", "profissional", "tamanho:medio", "x"]);
  // Without punctuation the long objective is cut, here after six words; an empty tone and size
  // add no tags.
  expect(
    buildTagsFromAiForm(brief({ objective: "Aumentar muito as vendas de todas as lojas", tone: "", size: "" })),
  ).toEqual(["aumentar muito as vendas de todas"]);
  expect([
    generationSummaryLabel(brief({ productOrService: "Queijo" })),
    generationSummaryLabel(brief({ tone: "" })),
    generationSummaryLabel(brief({ objective: "Vender", areaOfOperation: "Empório", postCount: 3 })),
  ]).toEqual(["Queijo", "Geração com IA", "Vender · Empório · Lote (3 posts)"]);
});

it("takes an agent's tone only where none is chosen", () => {
  const agent = { id: "1", name: "Ana", segment: "Empório", toneOfVoice: "Inspirador" };
  // The default tone is already a choice, so the agent's tone is not taken; the same holds for the
  // area typed in.
  expect(withAgent(brief({ areaOfOperation: "Loja" }), agent)).toMatchObject({
    tone: "Profissional",
    areaOfOperation: "Loja",
    agentName: "Ana",
  });
  // Null means that nothing is chosen and lets the agent's tone in, while an empty string counts
  // as a choice and stays.
  expect([
    withAgent(brief({ tone: null }), agent).tone,
    withAgent(brief({ tone: "" }), { ...agent, toneOfVoice: "Seco" }).tone,
  ]).toEqual(["Inspirador", ""]);
});

it("finds the LinkedIn profiles among the connections, and only those that work", () => {
  const one = { id: "a", service: " LinkedIn ", status: "INTEGRATION_STATUS_CONNECTED", name: "Conta" } as const;
  // Only the first entry qualifies. The others each fail one condition: an empty id, a broken
  // connection, another service.
  const found = buildLinkedInFallbackAccounts([
    { ...one, connectionFieldValues: { linkedin_profile_id: "77", linkedinProfileName: "Serra Azul" } },
    { ...one, id: "" },
    { ...one, id: "b", status: "INTEGRATION_STATUS_DISCONNECTED" as never },
    { ...one, id: "c", service: "x" },
  ]);
  expect(found).toEqual([
    {
      integrationId: "a",
      network: "SOCIAL_NETWORK_LINKEDIN",
      accountId: "77",
      accountName: "Serra Azul",
      isActive: true,
      avatarUrl: "",
    },
  ]);
});

// Year 1 and zero seconds stand for unset, and 1999 falls below the year limit. Seconds may come
// as a string. Months in Date.UTC count from 0, so 11 is December.
it.each([
  ["0001-01-01T00:00:00Z", ""],
  [{ seconds: 0 }, ""],
  ["", ""],
  [undefined, ""],
  ["1999-05-01T12:00:00Z", ""],
  [{ seconds: "1766577600" }, "24/12/2025"],
  [Date.UTC(2026, 11, 24, 15), "24/12/2026"],
])("tells when %j was", (value, day) => {
  // Only the day is compared, since the hour depends on the time zone used for formatting.
  expect(formatAuditTimestamp(value).slice(0, 10)).toBe(day);
});

it("tells a brief in short, also where choices were cleared", () => {
  // Cleared choices are null rather than empty strings, and must not show up as tags.
  const cleared = { ...newBrief(), tone: null, size: null };
  expect([generationSummaryLabel(cleared), buildTagsFromAiForm(cleared)]).toEqual(["Geração com IA", []]);
});
