import { settings } from "@/core/settings";
import { onlyNumber } from "@/core/format/text";
import { httpClient, serverUrl } from "@/core/services/http";

/** The address members of a record; organisations, persons and documents share these names. */
export interface AddressRecord {
  endCep?: string;
  endEndereco?: string;
  endNumero?: string;
  /** Optional: the form shows a field for it if the record has the member, even if it is empty. */
  endComplemento?: string;
  endBairro?: string;
  endCidade?: string;
  endCidadeCodigo?: string;
  endUf?: string;
}

/** Wraps a record whose address members have other names, so that address fields can use it. `changed` is called with what was written. */
export function asAddress<Target extends object>(
  target: Target,
  members: { [Name in keyof AddressRecord]?: keyof Target },
  changed?: (name: keyof AddressRecord, value: string) => void,
): AddressRecord {
  const address: AddressRecord = {};
  for (const [name, member] of Object.entries(members) as [keyof AddressRecord, keyof Target][]) {
    const set = (value?: string) => {
      Object.assign(target, { [member]: value });
      changed?.(name, value ?? "");
    };
    Object.defineProperty(address, name, { enumerable: true, get: () => target[member] ?? "", set });
  }
  return address;
}

/** The address of a postal code; nothing when the service doesn't know it. Rejects when it gives no answer. */
export async function lookupCep(cep: string): Promise<AddressRecord | undefined> {
  const address = settings.cepLookupUrl.replace("{cep}", onlyNumber(cep));
  const { data } = await httpClient.get(address.startsWith("/") ? serverUrl(address) : address, { timeout: 15_000 });
  if (!data || data.erro) return undefined;
  return {
    endEndereco: data.logradouro ?? "",
    endBairro: data.bairro ?? "",
    endCidade: data.localidade ?? "",
    endCidadeCodigo: String(data.ibge ?? ""),
    endUf: data.uf ?? "",
  };
}

/**
 * Fills in the address of a postal code. Typed values stay, unless the code replaces another one: then street and city belong to the old place.
 * The code of a whole city has no street.
 */
export function fillAddress(record: AddressRecord, found: AddressRecord, isReplacement = false): void {
  const isSameCity = isReplacement && record.endCidadeCodigo === found.endCidadeCodigo;
  const { endEndereco, endBairro, ...city } = found;
  const take = (member: "endEndereco" | "endBairro", value?: string) => {
    if (!record[member] || (isReplacement && (value || !isSameCity))) record[member] = value;
  };
  take("endEndereco", endEndereco);
  take("endBairro", endBairro);
  // Replace city, state and city code only together.
  if (isReplacement || (!record.endCidade && !record.endUf)) Object.assign(record, city);
}
