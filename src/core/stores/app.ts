import { defineStore } from "pinia";
import { computed, ref, shallowRef } from "vue";
import type { Permission } from "#schema/permissions.ts";
import { useNoticeStore } from "./notice";
import type { FormDefaults } from "@/core/preferences/formDefaults";

/** Permission keys, several separated by blanks; for a composed key, its literal parts are checked. */
type Granted<Keys extends string> = Keys extends `${infer One} ${infer More}`
  ? Granted<One> & Granted<More>
  : [Extract<Permission | "*", Keys>] extends [never]
    ? never
    : unknown;

/** An organisation in the session: the summary from the sign-in, or the full record once it was entered. */
export interface OrgRecord {
  id: string;
  name?: string;
  /** Short name, preferred for display. */
  orgCodinome?: string;
  cpfCnpj?: string;
  groupId?: string;
  groupName?: string;
  portalSlug?: string;
  /** Whether it is the organisation of the system's maker. */
  isTavensa?: boolean;
  isRevenda?: boolean;
  revendaId?: string;
  whiteLabel?: WhiteLabelRecord;
  /** Permission key → granted. */
  permissions?: Record<string, boolean>;
  path?: string;
}

export interface WhiteLabelRecord {
  systemName?: string;
  logoUrl?: string;
  logoSmallUrl?: string;
  faviconUrl?: string;
  siteUrl?: string;
  footerText?: string;
  /** Accent colour, "#rrggbb". */
  primaryColor?: string;
}

export interface UserSettings {
  disableAutoFind?: boolean;
  metadata?: { onboardingCompleted?: string; [key: string]: unknown };
  [key: string]: unknown;
}

export interface InfoLogin {
  token: string;
  userId: string;
  name: string;
  email: string;
  avatarLink: string;
  orgs: OrgRecord[];
  defaultOrgId: string;
  settings?: UserSettings;
  userSettings?: UserSettings;
  currentOrg?: OrgRecord;
}

export interface OrgGroupInfo {
  id: string;
  name: string;
  orgIds: string[];
}

export interface PinnedTab {
  route: string;
  title: string;
  iconClass: string;
  iconImage: string;
  iconRenderMode: string;
}

export type CrudViewMode = "overlay" | "modal" | "tabs" | "side";

export interface ScreenPreference {
  viewMode?: CrudViewMode;
  modalWidth?: number | string;
  modalHeight?: number | string;
  [key: string]: unknown;
}

export interface UserPreferences {
  theme?: string;
  density?: "comfortable" | "compact";
  menuMode?: string;
  editorStylingMode?: string;
  labelMode?: string;
  gridRowActions?: string;
  defaultCrudViewMode?: CrudViewMode;
  crudButtonDisplay?: "icon_only" | "icon_and_label";
  crudButtonStyle?: "contained" | "outlined";
  crudToolbarPosition?: "beside" | "above";
  hideHomeDashboards?: boolean;
  formDefaults?: FormDefaults;
  favoriteMenus?: string[];
  hiddenMenus?: string[];
  menuLayout?: { key: string; parent: string }[];
  favoriteReports?: unknown[];
  pinnedTabs?: PinnedTab[];
  trainingAutoOpenDismissed?: boolean;
}

const emptyLogin = (): InfoLogin => ({
  token: "",
  userId: "",
  name: "",
  email: "",
  avatarLink: "",
  orgs: [],
  defaultOrgId: "",
});

function keep(key: string, value: unknown) {
  try {
    sessionStorage.setItem(key, JSON.stringify(value));
  } catch (error) {
    // Without storage (private mode, quota), the session ends when the page is reloaded.
    console.warn(`Sessão não guardada (${key}):`, error);
  }
}

/** The signed-in session: who is here, in which organisation, with which rights and preferences. */
export const useAppStore = defineStore("app", () => {
  const infoLogin = ref<InfoLogin>(emptyLogin());
  const currentOrg = ref<OrgRecord>({ id: "" });
  const grupoInfo = shallowRef<OrgGroupInfo | null>(null);
  const userPreferences = ref<UserPreferences>({});
  const screenPreferences = ref<Record<string, ScreenPreference>>({});
  const crudFormLookup = ref("");
  const crudFormFindInitialFilter = shallowRef<Record<string, unknown>>({});

  const isAuthenticated = computed(() => Boolean(infoLogin.value.token));

  // A small touch screen; a narrow window on a desktop does not count.
  const small = typeof matchMedia === "function" ? matchMedia("(max-width: 767px) and (pointer: coarse)") : undefined;
  const isMobile = ref(small?.matches ?? false);
  small?.addEventListener("change", (event) => (isMobile.value = event.matches));

  function setInfoLogin(login: Partial<InfoLogin>) {
    infoLogin.value = { ...emptyLogin(), ...login, orgs: Array.isArray(login.orgs) ? login.orgs : [] };
    keep("infoLogin", infoLogin.value);
  }

  /** Takes a record, or an id whose record the session may know; the full record is loaded by `switchOrg`. */
  function setCurrentOrg(org: OrgRecord | string) {
    if (typeof org === "string") {
      const { currentOrg: last, orgs } = infoLogin.value;
      currentOrg.value = { ...((last?.id === org ? last : orgs.find(({ id }) => id === org)) ?? { id: org }) };
    } else {
      currentOrg.value = { ...org };
    }
    const { groupId, groupName = "" } = currentOrg.value;
    const orgIds = infoLogin.value.orgs.filter((entry) => entry.groupId === groupId).map(({ id }) => id);
    grupoInfo.value = groupId ? { id: groupId, name: groupName, orgIds } : null;
    keep("currentOrg", currentOrg.value);
  }

  function setDefaultOrgId(id: string) {
    setInfoLogin({ ...infoLogin.value, defaultOrgId: id });
  }

  function setGrupoInfo(group?: OrgGroupInfo | null) {
    grupoInfo.value = group ?? null;
  }

  function setUserPreferences(preferences: Partial<UserPreferences>) {
    userPreferences.value = { ...userPreferences.value, ...preferences };
  }

  const getScreenPreference = (key: string): ScreenPreference | undefined => screenPreferences.value[key];

  function setScreenPreference(key: string, preference: Partial<ScreenPreference>) {
    screenPreferences.value = {
      ...screenPreferences.value,
      [key]: { ...screenPreferences.value[key], ...preference },
    };
  }

  function setDefaultCrudViewMode(mode: CrudViewMode) {
    setUserPreferences({ defaultCrudViewMode: mode });
  }

  function setCrudFormLookup(id: string) {
    crudFormLookup.value = id;
  }

  /** Id of the record that the next opened form shows; it can be read once. */
  function takeCrudFormLookup(): string {
    const id = crudFormLookup.value;
    crudFormLookup.value = "";
    return id;
  }

  function setCrudFormFindInitialFilter(filter: Record<string, unknown>) {
    crudFormFindInitialFilter.value = filter;
  }

  /** "*" grants all keys that are not listed, so that administrators have those of new modules too. */
  const hasPermission = <Keys extends string>(keys: Keys & Granted<Keys>): boolean => {
    const { permissions = {} } = currentOrg.value;
    return keys.split(" ").some((key) => (permissions[key] ?? permissions["*"]) === true);
  };

  /** Shows a short notice; older form of the arguments. */
  function setMessage({ msg, type, time }: { msg: string; type?: "success" | "warning" | "danger"; time?: number }) {
    useNoticeStore().show({ message: msg, type: type === "danger" ? "error" : type, time });
  }

  /** The organisation in which the session ended, so that the same user can continue there. */
  const lastOrgId = ref("");

  function logout() {
    lastOrgId.value = currentOrg.value.id;
    infoLogin.value = emptyLogin();
    currentOrg.value = { id: "" };
    grupoInfo.value = null;
    userPreferences.value = {};
    screenPreferences.value = {};
    crudFormLookup.value = "";
    crudFormFindInitialFilter.value = {};
    sessionStorage.removeItem("infoLogin");
    sessionStorage.removeItem("currentOrg");
  }

  return {
    infoLogin,
    currentOrg,
    grupoInfo,
    lastOrgId,
    userPreferences,
    screenPreferences,
    crudFormLookup,
    crudFormFindInitialFilter,
    isAuthenticated,
    isMobile,
    setInfoLogin,
    setCurrentOrg,
    setDefaultOrgId,
    setGrupoInfo,
    setUserPreferences,
    getScreenPreference,
    setScreenPreference,
    setDefaultCrudViewMode,
    setCrudFormLookup,
    takeCrudFormLookup,
    setCrudFormFindInitialFilter,
    hasPermission,
    setMessage,
    logout,
  };
});

/**
 * Whether an organisation uses a module. Takes (organisation, key), or the key alone for the current organisation.
 * Every module is part of the system for everybody today, so only a missing organisation says no.
 */
export function isModuleEnabled(orgOrKey: OrgRecord | string, key?: string): boolean {
  return typeof orgOrKey === "string" || Boolean(orgOrKey && key);
}

export const hasModuleAccess = isModuleEnabled;
