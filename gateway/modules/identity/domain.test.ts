import "../../core/zone.ts";
import type { IncomingMessage } from "node:http";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { DomainJson, ResolveDomainResponseJson } from "#schema/domain/domain_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { WhiteLabelStatusJson } from "#schema/org/white_label_pb.js";
import { domainRecords } from "../../../src/modules/identity/shared/domainRecords.ts";
import { Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { writeZone } from "./dns.ts";
import { migrationState, startMigrated } from "../../core/migration.ts";
import { findPage } from "../../core/pages.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import "./domain.rules.ts";
import "./maintenance.rules.ts";

const { findRoute } = await import("../../core/routes.ts");
let companies: TestCompanies;
let { as, call }: TestCompanies = {} as TestCompanies;

beforeEach(() => {
  companies = makeTestCompanies(
    [
      { id: "loja", name: "Loja" },
      { id: "outra", name: "Outra" },
      { id: MAKER, name: "Fabricante" },
    ],
    findRoute,
  );
  ({ as, call } = companies);
});
afterEach(() => companies.close());

const make = async (company: string, domain: DomainJson) =>
  (
    await call<{ domain: DomainJson }>(as(`${company}.admin`), "POST", "/domains", {
      domain: { usageType: "DOMAIN_USAGE_TYPE_SYSTEM", ...domain },
    })
  ).domain;
const run = (company: string, { id }: DomainJson, action: string) =>
  call<{ domain: DomainJson; success: boolean; message: string }>(
    as(`${company}.admin`),
    "POST",
    `/domains/${id}/${action}`,
  );
const zoneOf = (...domains: DomainJson[]) =>
  domains.flatMap((domain) =>
    domainRecords(domain).map(
      ({ name, type, value }) => `${name}. 300 IN ${type} ${type === "TXT" ? `"${value}"` : `${value}.`}`,
    ),
  );
const publish = (lines: string[]) => writeZone(companies.store, lines.join("\n"));
const resolve = (host: string) =>
  call<ResolveDomainResponseJson>(new Context(companies.store), "POST", "/domains/resolve", { host });

describe("a domain", () => {
  it("is proved, gets its certificate and goes on the air, step by step", async () => {
    const domain = await make("loja", {
      hostname: " https://Loja.Exemplo.com.br/ ",
      status: "DOMAIN_STATUS_ACTIVE",
      verificationToken: "meu",
    });
    expect(domain).toMatchObject({ hostname: "loja.exemplo.com.br", status: "DOMAIN_STATUS_PENDING", enabled: false });
    expect(domain.verificationToken).toMatch(/^[0-9a-f]{32}$/);

    expect(await run("loja", domain, "validate")).toMatchObject({
      success: false,
      domain: { status: "DOMAIN_STATUS_PENDING" },
    });
    expect(await run("loja", domain, "activate")).toMatchObject({ success: false });
    publish(zoneOf(domain));
    expect(await run("loja", domain, "validate")).toMatchObject({
      success: true,
      domain: { status: "DOMAIN_STATUS_VERIFIED" },
    });
    expect((await run("loja", domain, "activate")).message).toMatch(/certificado ainda não/);
    await run("loja", domain, "check");
    expect((await run("loja", domain, "activate")).domain).toMatchObject({
      status: "DOMAIN_STATUS_ACTIVE",
      enabled: true,
    });

    expect(await resolve("LOJA.exemplo.com.br:443")).toMatchObject({ found: true, orgId: "loja" });
    expect(JSON.stringify(await resolve("loja.exemplo.com.br"))).not.toContain(domain.verificationToken);
    const page = findPage("/settings.json")!(companies.store, {
      headers: { host: "loja.exemplo.com.br" },
    } as IncomingMessage);
    expect(JSON.parse(page.body).domain).toEqual({ orgId: "loja", usage: "DOMAIN_USAGE_TYPE_SYSTEM" });

    publish([]);
    expect(await run("loja", domain, "check")).toMatchObject({
      success: false,
      domain: { status: "DOMAIN_STATUS_ERROR" },
    });
    expect((await resolve("loja.exemplo.com.br")).found).toBe(false);
  });

  it("says where its records were written", async () => {
    const { id: integrationId } = as("loja.admin")
      .records(IntegrationSchema)
      .create({ name: "DNS", service: "cloudflare", status: "INTEGRATION_STATUS_CONNECTED" });
    const automatic = { autoConfigureDns: true, integrationId, proxied: true };
    const domain = await make("loja", { hostname: "www.loja.exemplo.com.br", ...automatic });
    expect(domain).toMatchObject({
      provider: "DOMAIN_PROVIDER_CLOUDFLARE",
      providerZoneName: "exemplo.com.br",
      providerZoneId: expect.stringMatching(/./),
      cnameRecordId: expect.stringMatching(/./),
      txtRecordId: expect.stringMatching(/./),
      proxied: true,
    });
    expect((await run("loja", domain, "validate")).success).toBe(true);
  });

  it("of a reseller's brand shows a notice once the brand is suspended", () => {
    const { store, system } = companies;
    const settings = (status: WhiteLabelStatusJson) => {
      const revenda = { whiteLabel: { domain: "gestao.example", status } };
      system.orgs.update("loja", { ...system.orgs.get("loja"), revenda });
      return JSON.parse(
        findPage("/settings.json")!(store, { headers: { host: "gestao.example" } } as IncomingMessage).body,
      ).domain;
    };
    expect(settings("WHITE_LABEL_STATUS_ACTIVE")).toEqual({ orgId: "loja" });
    expect(settings("WHITE_LABEL_STATUS_SUSPENDED")).toEqual({ blocked: true });
  });

  it("belongs to the company that can write into its DNS", async () => {
    const [first, second] = [
      await make("loja", { hostname: "a.example" }),
      await make("outra", { hostname: "a.example" }),
    ];
    expect(await outcome(make("loja", { hostname: "A.example" }))).toMatch(/já está cadastrado/);
    publish(zoneOf(first, second));
    await run("loja", first, "validate");
    expect(await run("outra", second, "validate")).toMatchObject({
      success: false,
      message: "Este domínio já foi validado por outra empresa.",
    });
    // The host name belongs to the other company now.
    publish(zoneOf(second));
    expect((await run("outra", second, "validate")).success).toBe(true);
    expect((await call<{ domain: DomainJson }>(as("loja.admin"), "GET", `/domains/${first.id}`)).domain.status).toBe(
      "DOMAIN_STATUS_PENDING",
    );
    expect(await outcome(run("outra", first, "validate"))).toMatch(/NOT_FOUND/);
  });

  it("has to be proved anew under another name", async () => {
    const domain = await make("loja", { hostname: "a.example" });
    publish(zoneOf(domain));
    await run("loja", domain, "validate");
    const update = (change: DomainJson) =>
      call<{ domain: DomainJson }>(as("loja.admin"), "PUT", "/domains", {
        id: domain.id,
        domain: { ...domain, ...change },
      });
    expect((await update({ description: "Loja" })).domain).toMatchObject({
      description: "Loja",
      status: "DOMAIN_STATUS_VERIFIED",
    });
    const renamed = (await update({ hostname: "b.example" })).domain;
    expect(renamed.status).toBe("DOMAIN_STATUS_PENDING");
    expect(renamed.verificationToken).not.toBe(domain.verificationToken);
  });

  it.each(["localhost", "10.0.0.1", "a b.example", "-a.example", ""])("cannot be called %j", async (hostname) => {
    expect(await outcome(make("loja", { hostname }))).toMatch(/INVALID_ARGUMENT/);
  });
});

describe("the maker's jobs", () => {
  const maker = () => as(`${MAKER}.admin`);
  const runJob = (name: string, data = "") =>
    call<{ job: { lastMessage: string } }>(maker(), "POST", "/job-runner/run", { name, data });

  it("keep how they went, also when they fail", async () => {
    expect(await outcome(call(as("loja.admin"), "POST", "/job-runner/list"))).toMatch(/Somente a fabricante/);
    expect(await outcome(runJob("notificacoes.limpar", "muitos"))).toMatch(/número de dias/);
    const { jobList } = await call<{ jobList: object[] }>(maker(), "POST", "/job-runner/list");
    expect(jobList).toContainEqual(
      expect.objectContaining({ name: "notificacoes.limpar", lastResult: "JOB_RESULT_FAILED" }),
    );
    expect((await runJob("dominios.conferir")).job.lastMessage).toMatch(/^0 domínios/);
  });

  it("bring old records into today's form, and the migration counts as done", async () => {
    const { store } = companies;
    startMigrated(store);
    store.put("gateway.Migration", "", {
      id: "state",
      data: { ...store.get("gateway.Migration", "", "state")!.data, version: "old" },
    });
    expect(migrationState(store).executed).toBe(false);
    await runJob("dados.migrar");
    expect(await call(maker(), "GET", "/migration")).toMatchObject({
      executed: true,
      log: [{ text: expect.any(String) }],
    });
  });
});
