/** Finds the company of a host name, and checks its DNS records. */
import { DomainSchema, type DomainJson } from "#schema/domain/domain_pb.js";
import { domainRecords } from "../../../src/modules/identity/shared/domainRecords.ts";
import type { Context } from "../../core/context.ts";
import { lookUp } from "./dns.ts";
import type { Store } from "../../core/store.ts";

/** Target of the CNAME records of companies' domains. */
export const DNS_TARGET = "enderecos.orbiva.example";

interface Owned {
  orgId: string;
  domain: DomainJson;
}

/** The domains of all companies under one host name. */
export const domainsNamed = (context: Context, hostname: string): Owned[] =>
  context.orgs.list().flatMap(({ id: orgId = "" }) =>
    context
      .records(DomainSchema, orgId)
      .list({ match: { hostname } })
      .map((domain) => ({ orgId, domain })),
  );

interface DnsState {
  /** Whether the DNS holds the company's token. */
  isOwn: boolean;
  status: DomainJson["dnsStatus"];
  /** What is wrong with the DNS records, for the user; empty: nothing. */
  fault: string;
}

export function inspect(store: Store, domain: DomainJson): DnsState {
  const [proof, address] = domainRecords(domain);
  const isOwn = lookUp(store, "TXT", proof.name).includes(proof.value);
  const [target] = lookUp(store, "CNAME", address.name);
  const status =
    target === address.value
      ? "DOMAIN_DNS_STATUS_OK"
      : target
        ? "DOMAIN_DNS_STATUS_WRONG"
        : "DOMAIN_DNS_STATUS_PENDING";
  const faults = [
    ...(isOwn ? [] : [`O registro TXT de ${proof.name} não foi encontrado com o valor pedido.`]),
    ...(target ? [] : [`O registro CNAME de ${address.name} não foi encontrado.`]),
    ...(status === "DOMAIN_DNS_STATUS_WRONG"
      ? [`O CNAME de ${address.name} aponta para ${target}, e não para ${address.value}.`]
      : []),
  ];
  return { isOwn, status, fault: faults.join(" ") };
}

export interface HostOwner {
  orgId?: string;
  domain?: DomainJson;
  /** The address belongs to a reseller's brand that is not active now. */
  blocked?: true;
}

/** Finds the company of a host name; nothing for the system's own addresses. */
export function resolveHost(context: Context, host: string): HostOwner | undefined {
  const hostname = host.toLowerCase().replace(/:\d+$/, "");
  if (!hostname) return undefined;
  const known = domainsNamed(context, hostname).find(({ domain }) => domain.status === "DOMAIN_STATUS_ACTIVE");
  if (known) return known;
  const reseller = context.orgs.first({ match: { "revenda.whiteLabel.domain": hostname } });
  if (!reseller) return undefined;
  const isInForce = reseller.revenda!.whiteLabel!.status === "WHITE_LABEL_STATUS_ACTIVE";
  return isInForce ? { orgId: reseller.id } : { blocked: true };
}
