/** The form of a group of companies, and what it changes in the session. */
import type {
  OrgGroupCollectionJson,
  OrgGroupCreditLimitJson,
  OrgGroupDeleteJson,
  OrgGroupJson,
  VerifyOrgGroupResponseJson,
} from "#schema/org/org_group_pb.js";
import type { OrgRecord } from "@/core/stores/app";

export const collections: { value: OrgGroupCollectionJson; text: string; hint: string }[] = [
  {
    value: "ORG_GROUP_COLLECTION_PESSOA",
    text: "Pessoas",
    hint: "Clientes, fornecedores, vendedores e transportadoras",
  },
  {
    value: "ORG_GROUP_COLLECTION_PRODUTO",
    text: "Produtos",
    hint: "Preços e dados fiscais; o estoque é de cada empresa",
  },
  { value: "ORG_GROUP_COLLECTION_CATEGORIA", text: "Categorias", hint: "Compartilhe junto com os produtos" },
  { value: "ORG_GROUP_COLLECTION_FABRICANTE", text: "Fabricantes", hint: "Compartilhe junto com os produtos" },
];

export const collectionName = (collection?: string): string =>
  collections.find(({ value }) => value === collection)?.text ?? "";

export interface GroupForm {
  /** Empty while the group is not saved yet. */
  id: string;
  /** Tells the gateway which state was read, so that others' changes since stay. */
  fields: OrgGroupJson["fields"];
  name: string;
  orgIds: string[];
  creditLimit: OrgGroupCreditLimitJson;
  sync: Record<string, { enabled: boolean; onDelete: OrgGroupDeleteJson }>;
}

export const formOf = ({
  id = "",
  fields,
  name = "",
  orgIds = [],
  creditLimit,
  sync = [],
}: OrgGroupJson = {}): GroupForm => ({
  id,
  fields,
  name,
  orgIds: [...orgIds],
  creditLimit: creditLimit ?? "ORG_GROUP_CREDIT_LIMIT_PER_COMPANY",
  sync: Object.fromEntries(
    collections.map(({ value }) => {
      const entry = sync.find(({ collection }) => collection === value);
      return [value, { enabled: Boolean(entry), onDelete: entry?.onDelete ?? "ORG_GROUP_DELETE_PROPAGATE" }];
    }),
  ),
});

export const groupOf = ({ id, fields, name, orgIds, creditLimit, sync }: GroupForm): OrgGroupJson => ({
  ...(id && { id, fields }),
  name,
  orgIds: [...orgIds],
  creditLimit,
  sync: collections
    .filter(({ value }) => sync[value]?.enabled)
    .map(({ value }) => ({ collection: value, onDelete: sync[value]!.onDelete })),
});

/** What a comparison of the shared registers has done, in one sentence. */
export function summaryOf({ verificados = 0, corrigidas = 0, divergencias = [] }: VerifyOrgGroupResponseJson): string {
  const left = divergencias.filter(({ corrigida }) => !corrigida).length;
  const checked = `${verificados} ${verificados === 1 ? "cadastro conferido" : "cadastros conferidos"}`;
  const copied = `${corrigidas} ${corrigidas === 1 ? "copiado" : "copiados"} para as outras empresas`;
  return `${checked}, ${copied}${left ? `; ${left} não puderam ser copiados — rode de novo ou confira o cadastro.` : "."}`;
}

/**
 * The session's companies after a group was saved, or undone (no group). A company that left it, or whose group is
 * gone, still carries the group's id from before.
 */
export function orgsInGroup(
  orgs: readonly OrgRecord[],
  group: OrgGroupJson | undefined,
  formerId: string,
): OrgRecord[] {
  return orgs.map((org) => {
    if (group?.orgIds?.includes(org.id)) return { ...org, groupId: group.id, groupName: group.name };
    const hasLeft = org.groupId && [group?.id, formerId].includes(org.groupId);
    return hasLeft ? { ...org, groupId: "", groupName: "" } : org;
  });
}
