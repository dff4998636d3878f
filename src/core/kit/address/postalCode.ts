import { settings } from "@/core/settings";
import { onlyNumber } from "@/core/format/text";
import { httpClient, serverUrl } from "@/core/services/http";

/** The address members of a record; organisations, persons and documents share these names. */
export interface AddressRecord {
  endCep?: string;
  endEndereco?: string;
  endNumero?: string;
  /** Records that have it, even empty, show a field for it. */
  endComplemento?: string;
  endBairro?: string;
  endCidade?: string;
  endCidadeCodigo?: string;
  endUf?: string;
}

/** A record that calls the members of its address otherwise, as the address fields know them. `changed` hears what was written. */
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
 * Writes an address found into a record. What a person typed stays, unless the code replaces another one: then its
 * street and city belong to the old place. A code of a whole city has no street to give.
 */
export function fillAddress(record: AddressRecord, found: AddressRecord, isReplacement = false): void {
  const isSameCity = isReplacement && record.endCidadeCodigo === found.endCidadeCodigo;
  const { endEndereco, endBairro, ...city } = found;
  const take = (member: "endEndereco" | "endBairro", value?: string) => {
    if (!record[member] || (isReplacement && (value || !isSameCity))) record[member] = value;
  };
  take("endEndereco", endEndereco);
  take("endBairro", endBairro);
  // State, city and its code belong together.
  if (isReplacement || (!record.endCidade && !record.endUf)) Object.assign(record, city);
}
