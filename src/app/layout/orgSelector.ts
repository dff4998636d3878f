/*
 * Turns the companies of the session into the rows of the selector, flat or in sections. Both
 * forms start from the same choice: the user's own companies, or the fallback, with the current
 * one put in front if it is not among them. orgItems writes the rows and decides which options
 * follow; groupedOrgItems sorts its result into groups. Nothing here switches a company or keeps
 * state.
 */
import { companyName } from "@/core/config/companyName";
import { formatDocument } from "@/core/kit/company/document";
import type { InfoLogin, OrgGroupInfo, OrgRecord } from "@/core/stores/app";

/** One row of the organisation selector. */
export interface SelectorItem {
  /**
   * Id of the company, or one of the fixed ids below for an option.
   */
  value: string;
  text: string;
  isOrg: boolean;
  isDefault: boolean;
  /**
   * True on all companies as soon as there are two to choose from, the default one included.
   */
  canSetDefault: boolean;
  /** Route to open instead of switching. */
  path: string;
}

interface SelectorSection {
  key: string;
  items: SelectorItem[];
}

export interface SelectorSource {
  infoLogin: Pick<InfoLogin, "orgs" | "defaultOrgId">;
  currentOrg: OrgRecord;
  grupoInfo?: OrgGroupInfo | null;
  /** Companies to list while the session has no list of its own. */
  fallback?: OrgRecord[];
  /** Leaves out the CNPJ. */
  compact?: boolean;
  mayAddOrg?: boolean;
}

export const NEW_ORG = "nova_empresa";
const MANAGE_ORGS = "minhas_empresas";
export const SET_DEFAULT = "definir_padrao";
/**
 * Options share the value field with company ids, so these ids may not stand for a company;
 * ownOrgs drops records that carry them.
 */
const NOT_ORGS = new Set(["new", NEW_ORG, MANAGE_ORGS, SET_DEFAULT]);

/** The companies of the user, without the options that older lists held among them. */
const ownOrgs = ({ infoLogin, fallback = [] }: SelectorSource): OrgRecord[] =>
  (infoLogin.orgs.length ? infoLogin.orgs : fallback).filter(({ id }) => !NOT_ORGS.has(id));

/** The organisations that can be chosen, the current one among them. */
function selectableOrgs(source: SelectorSource): OrgRecord[] {
  const [orgs, current] = [ownOrgs(source), source.currentOrg];
  // A current company without an id, as before one is chosen, adds no row.
  return current.id && !orgs.some(({ id }) => id === current.id) ? [current, ...orgs] : orgs;
}

export function orgItems(source: SelectorSource): { orgs: SelectorItem[]; options: SelectorItem[] } {
  const { infoLogin, currentOrg, compact, mayAddOrg } = source;
  // Taken from the user's own list, before the current company is added: that difference is what
  // earns a row the "[Suporte]" prefix.
  const own = new Set(ownOrgs(source).map(({ id }) => id));
  const list = selectableOrgs(source);
  // Counts the current company too, so one own company and a client's company are already several.
  const several = list.length > 1;
  const orgs = list.map((org) => {
    const name = companyName(org);
    const document = !compact && org.cpfCnpj ? ` - ${formatDocument(org.cpfCnpj)}` : "";
    return {
      value: org.id,
      text: `${own.has(org.id) ? "" : "[Suporte] "}${name}${document}`,
      isOrg: true,
      isDefault: org.id === infoLogin.defaultOrgId,
      canSetDefault: several,
      path: org.path ?? "",
    };
  });
  const option = (value: string, text: string, path = ""): SelectorItem => ({
    value,
    text,
    path,
    isOrg: false,
    isDefault: false,
    canSetDefault: false,
  });
  // With companies a and b and a as the default, being in a offers only the management of
  // companies; being in b also offers to make it the default.
  const options = [
    ...(mayAddOrg ? [option(NEW_ORG, "Adicionar Nova Empresa", "/org/new")] : []),
    ...(several ? [option(MANAGE_ORGS, "Gerenciar minhas empresas", "/minhas-empresas")] : []),
    ...(several && currentOrg.id && currentOrg.id !== infoLogin.defaultOrgId
      ? [option(SET_DEFAULT, "Definir empresa atual como padrão")]
      : []),
  ];
  return { orgs, options };
}

/** The rows by group of companies; the sections stand in the order of their first company. */
export function groupedOrgItems(source: SelectorSource): SelectorSection[] {
  const { orgs, options } = orgItems(source);
  // Rows carry no group, so it is looked up in the records. Both come from selectableOrgs with the
  // same source, which is why each row finds its record below.
  const records = new Map(selectableOrgs(source).map((org) => [org.id, org]));
  const sections = new Map<string, SelectorSection>();
  const rest: SelectorItem[] = [];
  for (const item of orgs) {
    const { groupId, groupName } = records.get(item.value)!;
    if (!groupId) {
      rest.push(item);
      continue;
    }
    // grupoInfo is used only for the group of the current company; other groups must bring their
    // name in their records.
    const currentName = groupId === source.currentOrg.groupId ? source.grupoInfo?.name : "";
    // The first company of a group names the section; a groupName on a later one changes nothing.
    const section = sections.get(groupId) ?? { key: groupName || currentName || "Grupo de empresas", items: [] };
    section.items.push(item);
    // Setting a key again keeps its place in the Map, so sections stay in the order of their first
    // company.
    sections.set(groupId, section);
  }
  // Companies without a group come after all groups, the options last, and an empty section is
  // left out.
  return [
    ...sections.values(),
    ...(rest.length ? [{ key: "Outras empresas", items: rest }] : []),
    ...(options.length ? [{ key: "Opções", items: options }] : []),
  ];
}
