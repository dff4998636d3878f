import { randomBytes } from "node:crypto";
import { DomainSchema, type DomainJson } from "#schema/domain/domain_pb.js";
import { domainRecords } from "../../../src/modules/identity/shared/domainRecords.ts";
import { writeZone } from "./dns.ts";
import { DNS_TARGET } from "./domains.ts";
import type { Sample } from "../../core/samples/samples.ts";

const DAY = 24 * 60 * 60_000;
const daysAgo = (days: number) => new Date(Date.now() - days * DAY).toISOString();

const working: DomainJson = {
  dnsStatus: "DOMAIN_DNS_STATUS_OK",
  sslStatus: "DOMAIN_SSL_STATUS_ISSUED",
  validatedAt: daysAgo(60),
  verifiedAt: daysAgo(60),
};

/** Sample domains, one in each status. `zone`: their records in the simulated DNS. */
const domains: (DomainJson & { zone?: ("TXT" | "CNAME")[] })[] = [
  {
    // Browsers resolve names below "localhost" to this machine.
    hostname: "clientes.localhost",
    description: "Portal em que os clientes veem seus pedidos",
    usageType: "DOMAIN_USAGE_TYPE_CUSTOMER_PORTAL",
    status: "DOMAIN_STATUS_ACTIVE",
    enabled: true,
    ...working,
    activatedAt: daysAgo(59),
    zone: ["TXT", "CNAME"],
  },
  {
    hostname: "loja.localhost",
    description: "Loja de presentes",
    usageType: "DOMAIN_USAGE_TYPE_STORE",
    status: "DOMAIN_STATUS_ACTIVE",
    enabled: true,
    ...working,
    activatedAt: daysAgo(30),
    zone: ["TXT", "CNAME"],
  },
  {
    hostname: "loja.serraazul.example",
    description: "Loja virtual",
    usageType: "DOMAIN_USAGE_TYPE_STORE",
    status: "DOMAIN_STATUS_VERIFIED",
    ...working,
    sslStatus: "DOMAIN_SSL_STATUS_PENDING",
    zone: ["TXT", "CNAME"],
  },
  {
    hostname: "parceiros.serraazul.example",
    description: "Portal do contador e dos parceiros",
    usageType: "DOMAIN_USAGE_TYPE_PARTNER_PORTAL",
    status: "DOMAIN_STATUS_PENDING",
    dnsStatus: "DOMAIN_DNS_STATUS_PENDING",
  },
  {
    hostname: "sistema.serraazul.example",
    description: "Entrada da equipe",
    usageType: "DOMAIN_USAGE_TYPE_SYSTEM",
    status: "DOMAIN_STATUS_ERROR",
    enabled: true,
    ...working,
    dnsStatus: "DOMAIN_DNS_STATUS_PENDING",
    activatedAt: daysAgo(40),
    lastCheckedAt: daysAgo(1),
    lastError: "O registro CNAME de sistema.serraazul.example não foi encontrado.",
    zone: ["TXT"],
  },
  {
    hostname: "promocao.serraazul.example",
    description: "Loja da campanha de inverno",
    usageType: "DOMAIN_USAGE_TYPE_STORE",
    status: "DOMAIN_STATUS_INACTIVE",
    ...working,
    activatedAt: daysAgo(55),
    zone: ["TXT", "CNAME"],
  },
];

export const demoOnly = true;

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const lines: string[] = [];
  for (const { zone = [], ...domain } of domains) {
    const isStore = domain.usageType === "DOMAIN_USAGE_TYPE_STORE";
    const record = context.records(DomainSchema).create({
      ...domain,
      targetType: isStore ? "DOMAIN_TARGET_TYPE_STORE" : "DOMAIN_TARGET_TYPE_ORG",
      targetRef: isStore ? "" : context.orgId,
      verificationMethod: "DOMAIN_VERIFICATION_METHOD_DNS_TXT",
      verificationToken: randomBytes(16).toString("hex"),
      dnsTarget: DNS_TARGET,
    });
    for (const { type, name, value } of domainRecords(record))
      if (zone.includes(type)) lines.push(`${name} ${type} ${value}`);
  }
  writeZone(context.store, lines.join("\n"));
};
export default sample;
