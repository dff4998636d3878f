/*
 * Runs the rules for posts through their routes, against a real store in a temporary folder and
 * simulated networks. Each test gets a store of its own with one company, two connected accounts
 * and the user Ana, whose context the helpers share. The helpers create, save, approve and publish
 * as a page would, and publishAllDue() stands for the work done without a user. Tests switch the
 * simulated networks between answering, staying silent and being down, then compare the states in
 * the post with what the networks really hold.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it } from "vitest";
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import { DomainSchema } from "#schema/domain/domain_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import type { PublicationJson, SocialPostJson } from "#schema/socialpost/socialpost_pb.js";
import { Context } from "../../core/context.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { storeFile } from "../files/shared/contents.ts";
import { networkPost } from "./networks.ts";
import { publishAllDue } from "./posts.ts";
import "./posts.rules.ts";

/**
 * One folder for the whole run; the stores in it are named by their number, "0" for the first
 * test.
 */
const folder = mkdtempSync(join(tmpdir(), "orbiva-posts-"));
const stores: Store[] = [];
/**
 * Static imports run before this line, so the rules for posts are already registered when the
 * routes are loaded.
 */
const { findRoute } = await import("../../core/routes.ts");
let ana: Context;

beforeEach(() => {
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  // A context without a user sets up the data, so that Ana can be created in it.
  const system = new Context(store, { orgId: "loja" });
  system.records(OrgSchema, "").create({ name: "Loja da Ana", status: "STATUS_ACTIVE" }, "loja");
  for (const service of ["instagram", "facebook"]) {
    system.records(IntegrationSchema).create(
      {
        name: service,
        service,
        status: "INTEGRATION_STATUS_CONNECTED",
        activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
      },
      service,
    );
  }
  ana = new Context(store, { orgId: "loja", user: system.users.create({ name: "Ana" }, "ana") });
});
// The stores are closed before their folder is removed, since they may still hold files open in
// it.
afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * Returns only the post of an answer. A path without a route fails here at once.
 */
async function call(verb: string, path: string, body: object = {}): Promise<SocialPostJson> {
  const { route, parameters } = findRoute(verb, path)!;
  return ((await route.run(body as JsonObject, parameters, ana)) as { socialPost: SocialPostJson }).socialPost;
}
/**
 * A minute ago, so a publication with this date is due immediately.
 */
const past = new Date(Date.now() - 60_000).toISOString();
/**
 * The ids of the accounts equal the lower-case names of their networks, as set up in beforeEach.
 */
const on = (network: "INSTAGRAM" | "FACEBOOK", changes: PublicationJson = {}): PublicationJson => ({
  network: `SOCIAL_NETWORK_${network}`,
  integrationId: network.toLowerCase(),
  accountName: network.toLowerCase(),
  ...changes,
});
/**
 * Changes replace whole fields: given publications take the place of both default ones and are not
 * added to them.
 */
const create = (changes: SocialPostJson = {}) =>
  call("POST", "/social-posts", {
    socialPost: {
      content: "Queijo novo",
      hashtags: ["cafe"],
      medias: [{ url: "/api/filemanager/1" }],
      publications: [on("INSTAGRAM"), on("FACEBOOK")],
      ...changes,
    },
  });
/**
 * Sends the whole post that the test holds, with its old states, as a page would that was opened
 * earlier.
 */
const save = (post: SocialPostJson, changes: SocialPostJson) =>
  call("PUT", "/social-posts", { id: post.id, socialPost: { ...post, ...changes } });
/**
 * Sends no revision, so the check for a changed post is skipped; the test about reviewers sends
 * one itself.
 */
const approve = (post: SocialPostJson) =>
  call("POST", `/social-posts/${post.id}/review`, { approvalStatus: "APPROVAL_STATUS_APPROVED" });
/**
 * Cuts off "PUBLICATION_STATUS_", which is 19 characters long.
 */
const states = ({ publications = [] }: SocialPostJson) => publications.map(({ status }) => status!.slice(19));
const publish = (post: SocialPostJson, index: number) =>
  call("POST", `/social-posts/${post.id}/publish`, { publicationId: post.publications![index]!.id });
/**
 * Counts what the networks hold, which may differ from what the post says about itself.
 */
const networkPosts = () => ana.store.list("gateway.NetworkPost", "").length;

it("brings an approved post onto each network once, and takes it down", async () => {
  const post = await create();
  await expect(publish(post, 0)).rejects.toThrow("não foi aprovado");
  await approve(post);
  // Two clicks at the same moment: the count of 2 further down, one for each network, shows that
  // only one of them was posted.
  await Promise.all([publish(post, 0), publish(post, 0)]);
  const live = await publish(post, 1);
  expect([states(live), live.status, networkPosts()]).toEqual([["PUBLISHED", "PUBLISHED"], "POST_STATUS_PUBLISHED", 2]);
  expect(networkPost(ana.store, live.publications![0]!.externalPostId!)!.text).toBe("Queijo novo\n\n#cafe");
  await expect(publish(post, 0)).rejects.toThrow("já está publicado");
  // One publication is enough to block the deletion.
  await expect(call("DELETE", `/social-posts/${post.id}`)).rejects.toThrow("no ar");
  const less = await call("POST", `/social-posts/${post.id}/unpublish`, { publicationId: post.publications![1]!.id });
  expect([states(less), networkPosts()]).toEqual([["PUBLISHED", "UNPUBLISHED"], 1]);
});

it("says in links to the company's own pages from which network a buyer comes", async () => {
  ana.records(DomainSchema).create({ hostname: "loja.serra.example" });
  const content = "Veja https://loja.serra.example/queijo. Receita: https://x.example/a";
  const post = await create({ content, hashtags: [], title: "Queijo" });
  await approve(post);
  const { publications } = await publish(post, 1);
  // Only the link to the company's own domain gets the additions. The full stop after it stays
  // outside, the title gives the campaign in lower case, and the foreign link isn't touched.
  expect(networkPost(ana.store, publications![1]!.externalPostId!)!.text).toBe(
    "Veja https://loja.serra.example/queijo?utm_source=orbiva&utm_medium=social&utm_campaign=queijo&utm_content=facebook. Receita: https://x.example/a",
  );
});

it("does not post again what an old page saves as planned", async () => {
  const post = await create({ publications: [on("INSTAGRAM", { scheduledAt: past })] });
  await approve(post);
  await publishAllDue(ana.store);
  expect(networkPosts()).toBe(1);
  // The post held here still says scheduled with a date in the past, although the stored one is
  // published. Taking that state over would send it a second time.
  const saved = await save(post, { title: "Novo título" });
  await publishAllDue(ana.store);
  expect([states(saved), saved.title, saved.approvalStatus, networkPosts()]).toEqual([
    ["PUBLISHED"],
    "Novo título",
    "APPROVAL_STATUS_APPROVED",
    1,
  ]);
});

it("lets nothing out that nobody has approved as it is now", async () => {
  // Two ways of being due without approval: publishNow waits for it, while a date that has passed
  // makes the publication fail.
  const post = await create({
    publications: [on("INSTAGRAM", { publishNow: true }), on("FACEBOOK", { scheduledAt: past })],
  });
  await publishAllDue(ana.store);
  expect(networkPosts()).toBe(0);
  // Reads the stored record directly, because the route for reading a post would pass it through
  // settleOpen().
  const [first] = ana.store.list("socialpost.SocialPost", "loja");
  expect((first!.data as SocialPostJson).publications).toMatchObject([
    { status: "PUBLICATION_STATUS_SCHEDULED" },
    { status: "PUBLICATION_STATUS_FAILED", errorMessage: expect.stringContaining("aprovado") },
  ]);
  // The approval itself sends what was waiting. The failed one needs a new date, so it stays as it
  // is.
  expect(states(await approve(post))).toEqual(["PUBLISHED", "FAILED"]);
  const other = await create();
  await approve(other);
  expect(await save(other, { content: "Outro texto" })).toMatchObject({
    approvalStatus: "APPROVAL_STATUS_PENDING",
    approvalByName: "",
  });
});

it("approves what the reviewer has looked at, and sends nothing else", async () => {
  const post = await create();
  const changed = await save(post, { content: "Outro texto" });
  const review = ({ id, revision = 0 }: SocialPostJson) =>
    call("POST", `/social-posts/${id}/review`, { approvalStatus: "APPROVAL_STATUS_APPROVED", revision });
  // The edit has made revision 1, while the first copy has none and is sent as 0.
  await expect(review(post)).rejects.toThrow("mudou depois que você o abriu");
  // A title isn't public content, so neither the approval nor the revision changes.
  const same = await save(await review(changed), { title: "Só o título" });
  expect(same).toMatchObject({ approvalStatus: "APPROVAL_STATUS_APPROVED", revision: changed.revision });
  // Refused, and the refusal got lost: the next look must not bring what was written meanwhile.
  ana.store.put("gateway.NetworkRefusing", "", { id: "SOCIAL_NETWORK_INSTAGRAM", data: {} });
  // The network refuses, but its answer doesn't arrive, so the publication can only stay open as
  // PUBLISHING.
  switchCounterpart(ana.store, "redes", { mode: "silent", seconds: 0 });
  expect(states(await publish(post, 0))).toEqual(["PUBLISHING", "DRAFT"]);
  ana.store.remove("gateway.NetworkRefusing", "", "SOCIAL_NETWORK_INSTAGRAM");
  switchCounterpart(ana.store, "redes", { mode: "ok" });
  // From here the network would accept a post, and the text is no longer the approved one. Sending
  // again instead of asking for the outcome would bring out this text.
  await save(same, { content: "Ninguém viu isto" });
  await publishAllDue(ana.store);
  expect([states(await call("GET", `/social-posts/${post.id}`)), networkPosts()]).toEqual([["FAILED", "DRAFT"], 0]);
});

it("asks again for an answer that got lost, and posts no second time", async () => {
  const post = await create();
  await approve(post);
  // Here the network takes the post and only its answer is lost, unlike the refusal in the test
  // before.
  switchCounterpart(ana.store, "redes", { mode: "silent", seconds: 0 });
  expect(states(await publish(post, 0))).toEqual(["PUBLISHING", "DRAFT"]);
  // A second try while the outcome is open must not create another post; the count of 1 at the end
  // proves it.
  expect(states(await publish(post, 0))).toEqual(["PUBLISHING", "DRAFT"]);
  switchCounterpart(ana.store, "redes", { mode: "ok" });
  await publishAllDue(ana.store);
  expect([states(await call("GET", `/social-posts/${post.id}`)), networkPosts()]).toEqual([["PUBLISHED", "DRAFT"], 1]);
});

it("does not take a post for failed that a network may have, when it can't be reached right after", async () => {
  const post = await create();
  await approve(post);
  switchCounterpart(ana.store, "redes", { mode: "silent", seconds: 0 });
  await publish(post, 0);
  // The outcome of the first call can't be asked for now, so it has to stay open and must not
  // become a failure.
  switchCounterpart(ana.store, "redes", { mode: "down" });
  await publishAllDue(ana.store);
  // The first call of the other one proves that nothing has arrived there.
  expect(states(await publish(post, 1))).toEqual(["PUBLISHING", "FAILED"]);
  switchCounterpart(ana.store, "redes", { mode: "ok" });
  await publishAllDue(ana.store);
  // Once the network answers again, the open one turns out to be published. The other never
  // arrived, so it stays failed.
  expect([states(await call("GET", `/social-posts/${post.id}`)), networkPosts()]).toEqual([["PUBLISHED", "FAILED"], 1]);
});

it("adds the figures of the networks up, and knows what has vanished there", async () => {
  const post = await create();
  await approve(post);
  await publish(post, 0);
  const live = await publish(post, 1);
  // Writes figures straight into the simulated network, as if people had reacted there.
  const set = (index: number, figures: object) => {
    const { externalPostId = "" } = live.publications![index]!;
    const entry = ana.store.get("gateway.NetworkPost", "", externalPostId)!;
    ana.store.put("gateway.NetworkPost", "", { id: externalPostId, data: { ...entry.data, ...figures } });
  };
  set(0, { reach: 1200, likes: 60, commentsCount: 20, shares: 6, saves: 4 });
  set(1, { reach: 800, likes: 30 });
  // Interactions are 60 + 20 + 6 + 4 = 90 on the first network and 30 on the second, 120 in all;
  // divided by a reach of 2000 that gives 0.06.
  expect(await call("POST", `/social-posts/${post.id}/sync-metrics`)).toMatchObject({
    totalReach: 2000,
    totalInteractions: 120,
    engagementRate: 0.06,
    intelligenceScore: 50,
  });
  // The post disappears on the network without being unpublished here, which must show as REMOVED.
  ana.store.remove("gateway.NetworkPost", "", live.publications![1]!.externalPostId!);
  expect(states(await call("POST", `/social-posts/${post.id}/sync-metrics`))).toEqual(["PUBLISHED", "REMOVED"]);
  // The figures have a switch of their own, apart from the one for posting.
  switchCounterpart(ana.store, "redes-metricas", { mode: "down" });
  await expect(call("POST", `/social-posts/${post.id}/sync-metrics`)).rejects.toThrow("fora do ar");
});

it("chooses the time where the user leaves it open: the next free morning, and the usual evening", async () => {
  const mode = (scheduleMode: string) => create({ publications: [on("INSTAGRAM", { scheduleMode })] });
  // The posts are created one after another, so the second finds the day of the first taken. No
  // post has figures yet, so the evening falls back to 18.
  const [first, second, evening] = [await mode("queue"), await mode("queue"), await mode("smartq")].map(
    ({ nextScheduledAt }) => new Date(nextScheduledAt!),
  );
  expect([first!.getHours(), second!.getHours(), evening!.getHours()]).toEqual([10, 10, 18]);
  // Rounded, because a day on which the clocks change has 23 or 25 hours.
  expect(Math.round((+second! - +first!) / 86_400_000)).toBe(1);
});

it("removes a picture's file once the post is saved without it, and no other record shows it", async () => {
  const file = (name: string) =>
    storeFile(ana, { base64Content: "aGk=", fileName: `${name}.png`, contentType: "image/png" });
  // One file for each case: used by this post alone, also by another post, chosen from the
  // gallery, and also shown as a banner.
  const [own, shared, chosen, banner] = [file("a"), file("b"), file("c"), file("d")];
  // The shop refers to the file by its address only, not by a fileId.
  ana.records(EcommerceSchema).create({ banners: [{ imageUrl: banner.link }] });
  const media = [
    { fileId: own.id, url: own.link, mediaOrigin: "upload" },
    { fileId: shared.id, url: shared.link, mediaOrigin: "upload" },
    { fileId: chosen.id, url: chosen.link, mediaOrigin: "gallery" },
    { fileId: banner.id, url: banner.link, mediaOrigin: "upload" },
  ];
  const post = await create({ medias: media });
  // Puts the second picture into another post as well.
  await create({ medias: [media[1]!] });
  const files = () =>
    ana
      .records(FileSchema)
      .list()
      .map(({ name }) => name)
      .toSorted();
  // Saving with the same pictures must not remove any file.
  await save(post, { title: "Ainda com elas" });
  expect(files()).toHaveLength(4);
  // Only "a.png" goes: the second is in another post, the third comes from the gallery, and the
  // shop shows the fourth.
  await save(post, { medias: [] });
  expect(files()).toEqual(["b.png", "c.png", "d.png"]);
});
