import { afterAll, beforeAll, expect, it } from "vitest";
import type { Context } from "../../core/context.ts";
import {
  type ExternalMediaJson,
  type ExternalMediaProviderJson,
  type FileJson,
} from "#schema/filemanager/filemanager_pb.js";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { switchCounterpart } from "../../core/counterparts.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import "../integrations/integrations.rules.ts";
import { playedKey } from "../integrations/shared/playedProviders.ts";
import "./externalMedia.rules.ts";

const { findRoute } = await import("../../core/routes.ts");
let companies: TestCompanies;
let ana: Context;
beforeAll(() => {
  companies = makeTestCompanies([{ id: "loja", name: "Loja" }], findRoute);
  ana = companies.as("loja.admin");
});
afterAll(() => companies.close());

it("searches the picture banks that the company has connected, and no others", async () => {
  const { call, store } = companies;
  const sources = async () =>
    (await call<{ providers: ExternalMediaProviderJson[] }>(ana, "GET", "/filemanager/external/providers")).providers;
  expect(await sources()).toEqual([]);
  const connect = async (service: string) =>
    (
      await call<{ integration: IntegrationJson }>(ana, "POST", "/integrations", {
        integration: {
          service,
          authenticationType: "AUTHENTICATION_TYPE_BEARER",
          tokenInfo: { accessToken: playedKey(store, service) },
        },
      })
    ).integration.id!;
  const [pexels, unsplash] = [await connect("pexels"), await connect("unsplash")];
  expect(await sources()).toMatchObject([
    { integrationId: pexels, provider: "PROVIDER_PEXELS" },
    { integrationId: unsplash, provider: "PROVIDER_UNSPLASH" },
  ]);
  const search = async (providerId: string) =>
    (
      await call<{ items: ExternalMediaJson[] }>(ana, "POST", "/filemanager/external/search", {
        providerId,
        query: "praia",
      })
    ).items;
  expect((await search(unsplash)).map(({ mediaType }) => mediaType)).toEqual(["EXTERNAL_MEDIA_TYPE_IMAGE"]);
  const video = (await search(pexels)).find(({ mediaType }) => mediaType === "EXTERNAL_MEDIA_TYPE_VIDEO")!;
  const { file } = await call<{ file: FileJson }>(ana, "POST", "/filemanager/external/import", {
    providerId: pexels,
    mediaId: video.id,
  });
  expect(file).toMatchObject({ fileName: "praia-video.webm", contentType: "video/webm" });
  switchCounterpart(store, "provedores", { mode: "down" });
  expect(await outcome(search(pexels))).toContain("Pexels não respondeu");
  expect(await outcome(search("outra"))).toContain("não está mais conectada");
});
