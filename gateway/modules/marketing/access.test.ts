/*
 * Checks that marketing, social post and raffle requests are refused to those who must not make
 * them. One company is filled with records under fixed ids, and a table lists requests that refer
 * to them. Each request is then sent twice: by the administrator of a second company, who must be
 * told that nothing was found, and by a user of the first company whose group lacks the right, who
 * must be forbidden. All cases share the same records, prepared once before the first of them.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { AutomationSchema } from "#schema/marketing_automation/marketing_automation_pb.js";
import { SocialPostSchema } from "#schema/socialpost/socialpost_pb.js";
import { SorteioSchema } from "#schema/sorteio/sorteio_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let shop: TestCompanies;
let ana: Context;
/**
 * Administrator of the other company. He has rights of his own, so what stops him has to be the
 * border between companies.
 */
let bob: Context;

// Runs once for all cases. That is enough because every request is expected to be refused; a
// deletion that went through would take the record away from the cases after it.
beforeAll(async () => {
  shop = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "outra", name: "Outra" },
  ]);
  [ana, bob] = [shop.as("loja.admin"), shop.as("outra.admin")];
  ana.records(SegmentSchema).create(
    {
      kind: "list",
      name: "Clube",
      contacts: [{ id: "1", name: "Bia", email: "bia@abre.example", status: "active" }],
    },
    "seg",
  );
  ana.records(CreativeSchema).create({ name: "Oferta", templateType: "email", htmlContent: "<p>Oi</p>" }, "cri");
  // Refers to the segment and the creative created above by their ids.
  const campaign = {
    name: "Natal",
    channel: "email",
    segmentId: "seg",
    creativeId: "cri",
    subject: "Oi",
    integrationId: "system_smtp",
  };
  ana.records(CampaignSchema).create({ ...campaign, status: "CAMPAIGN_STATUS_DRAFT" }, "cam");
  ana.records(AutomationSchema).create(
    {
      name: "Jornada",
      segmentId: "seg",
      status: "draft",
      steps: [
        {
          id: "e",
          type: "EMAIL",
          configuration: JSON.stringify({ text: "Oi", subject: "Oi", integrationId: "system_smtp" }),
        },
      ],
    },
    "jor",
  );
  ana.records(SocialPostSchema).create(
    {
      content: "Oi",
      medias: [{ id: "m", url: "/api/filemanager/1" }],
      publications: [{ id: "p", network: "SOCIAL_NETWORK_X", status: "PUBLICATION_STATUS_DRAFT" }],
    },
    "pos",
  );
  ana.records(SorteioSchema).create({ nome: "Natal", aCada: 50 }, "sor");
  // The group has a single right, to see orders, and none for marketing. Adding a marketing right
  // here would undermine the second expectation below.
  ana.records(UserGroupSchema).create({ name: "Caixa", permissions: { "vendas.pedido.consulta": {} } }, "caixa");
  // An active member of the first company, so that a refusal comes from the missing right and not
  // from being a stranger or blocked. The user has the same id as the group, and `shop.as` takes
  // the user's.
  shop.system.users.create(
    {
      name: "Caixa",
      defaultOrgId: "loja",
      orgs: { loja: { orgId: "loja", groupId: "caixa", status: "USER_STATUS_ACTIVE" } },
    },
    "caixa",
  );
});
afterAll(() => shop.close());

/**
 * Verb, path and, where needed, body. The ids have to match the records above: a mistyped one
 * could also answer NOT_FOUND, and the case would pass without proving anything. Some requests
 * name the record in the path, others in the body, and those that create something reach the first
 * company only through its segment or creative. The table is read while tests are collected,
 * before `beforeAll`, so it may hold plain values but nothing from `shop`.
 */
const calls: [string, string, object?][] = [
  ["GET", "/marketing/campaigns/cam"],
  ["PUT", "/marketing/campaigns", { id: "cam", campaign: { name: "X" }, updateMask: { paths: ["name"] } }],
  ["DELETE", "/marketing/campaigns/cam"],
  ["POST", "/marketing/campaigns/cam/dispatch"],
  ["POST", "/marketing/campaigns/cam/schedule"],
  ["POST", "/marketing/campaigns/cam/cancel"],
  ["POST", "/marketing/campaigns/clone", { id: "cam" }],
  ["POST", "/marketing/campaigns/sends/list", { campaignId: "cam" }],
  ["POST", "/marketing/campaigns/cam/preview"],
  ["POST", "/marketing/campaigns/preview", { creativeId: "cri", segmentId: "seg" }],
  ["POST", "/marketing/campaigns/cam/simulate", { destination: "x@x.example" }],
  ["POST", "/marketing/campaigns/simulate-send", { creativeId: "cri", segmentId: "seg", destination: "x@x.example" }],
  ["POST", "/marketing/campaigns/audience", { segmentId: "seg", channel: "email" }],
  ["POST", "/marketing/campaigns", { campaign: { name: "Y", segmentId: "seg", creativeId: "cri" } }],
  ["GET", "/marketing/segments/seg"],
  ["PUT", "/marketing/segments", { id: "seg", segment: { name: "X" }, updateMask: { paths: ["name"] } }],
  ["DELETE", "/marketing/segments/seg"],
  ["POST", "/marketing/segments/seg/contacts"],
  ["GET", "/marketing/creatives/cri"],
  ["PUT", "/marketing/creatives", { id: "cri", creative: { name: "X" }, updateMask: { paths: ["name"] } }],
  ["DELETE", "/marketing/creatives/cri"],
  ["GET", "/marketing/automations/jor"],
  ["PUT", "/marketing/automations", { id: "jor", automation: { status: "active" }, updateMask: { paths: ["status"] } }],
  ["DELETE", "/marketing/automations/jor"],
  ["POST", "/marketing/automations/jor/generate-campaigns"],
  ["POST", "/marketing/automations", { automation: { name: "Y", segmentId: "seg" } }],
  ["GET", "/social-posts/pos"],
  ["PUT", "/social-posts", { id: "pos", socialPost: { content: "X" }, updateMask: { paths: ["content"] } }],
  ["DELETE", "/social-posts/pos"],
  ["POST", "/social-posts/pos/publish", { publicationId: "p" }],
  ["POST", "/social-posts/pos/unpublish", { publicationId: "p" }],
  ["POST", "/social-posts/pos/remove-publication", { publicationId: "p" }],
  ["POST", "/social-posts/pos/review", { approvalStatus: "APPROVAL_STATUS_APPROVED" }],
  ["POST", "/social-posts/pos/sync-metrics"],
  ["POST", "/social-posts/canva/send-to-canva", { post_id: "pos", media_index: 0 }],
  ["POST", "/social-posts/canva/sync", { post_id: "pos", media_index: 0 }],
  ["POST", "/social-posts/canva/import", { post_id: "pos", design_id: "d" }],
  ["GET", "/sorteios/sor"],
  ["PUT", "/sorteios/update", { id: "sor", sorteio: { nome: "X" }, updateMask: { paths: ["nome"] } }],
  ["DELETE", "/sorteios/sor"],
  ["POST", "/sorteios/sor/cupons"],
];

it.each(calls)("%s %s is closed to another company, and to whoever has no right to it", async (verb, path, body) => {
  // The answer is that of a record which does not exist, so it does not tell the other company
  // that there is one.
  expect(await outcome(shop.call(bob, verb, path, body))).toMatch(/^NOT_FOUND/);
  // Two families of codes count as a refusal for lack of rights, but NOT_FOUND does not: the
  // record is in this user's own company.
  expect(await outcome(shop.call(shop.as("caixa"), verb, path, body))).toMatch(/^(FORBIDDEN|PERMISSION)/);
});
