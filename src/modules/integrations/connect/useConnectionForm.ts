/*
 * Keeps what is typed for one connection beside a copy of what it held when opened, and builds
 * from them the record to store. Calling fill comes first: it sets values, the copy in loaded and
 * the sign-in option together. Typing then changes values, while loaded stays the baseline that
 * change detection, merging and the public key handling compare with. Newer server data can be
 * merged in before a save, record or withFiles gives what is sent, and markSaved moves the
 * baseline up to what was typed.
 */
import { computed, type Ref, ref, shallowRef, watch } from "vue";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { getBase64 } from "@/core/format/files";
import { cloneDeep, isSameData } from "@/core/services/records";
import { isActiveStatus } from "../shared/integrationEnums";
import type { ProviderEntry } from "../shared/providerEntry";
import {
  authOptionsOf,
  buildRecord,
  certificateState,
  connectionFieldsOf,
  inputsOf,
  isOtherEnvironment,
  loadValues,
  startingOption,
} from "./connectForm";

/**
 * Without a connection the status is undefined, which isActiveStatus counts as active, so the form
 * of a new connection starts switched on.
 */
export const activationOf = (connection?: IntegrationJson) =>
  isActiveStatus(connection?.activationStatus)
    ? "INTEGRATION_ACTIVATION_STATUS_ACTIVE"
    : "INTEGRATION_ACTIVATION_STATUS_INACTIVE";

/**
 * Goes by the file name, in any letter case: "loja.PFX" gives "pfx", and every other ending, such
 * as ".crt", gives "pem".
 */
const kindOf = ({ name }: File) => (/\.(pfx|p12)$/i.test(name) ? "pfx" : "pem");

/** What is typed into the form of one connection, beside what was stored when it was opened. */
export function useConnectionForm(provider: () => ProviderEntry, current: Ref<IntegrationJson | undefined>) {
  const optionKey = ref("");
  /** The option that was chosen when the form was opened or last saved. */
  const openedOption = ref("");
  const options = computed(() => authOptionsOf(provider()));
  const option = computed(() => options.value.find(({ key }) => key === optionKey.value));
  const fields = computed(() => connectionFieldsOf(provider()));
  const inputs = computed(() => inputsOf(provider(), option.value, options.value));
  const values = ref(loadValues(provider(), fields.value));
  const loaded = shallowRef(cloneDeep(values.value));
  const certificate = computed(() => certificateState(current.value?.certificateConfig ?? {}));
  const activation = ref<IntegrationJson["activationStatus"]>();

  // The modal asks this after a certificate upload to learn whether a second store must follow.
  // File, key and password are taken out of both sides first, so a new certificate alone gives
  // false.
  function isChangedBeyondFiles(): boolean {
    const [now, before] = [values.value, loaded.value].map(
      ({ certificate: _file, privateKey: _key, certificatePassword: _password, ...rest }) => rest,
    );
    return optionKey.value !== openedOption.value || !isSameData(now, before);
  }
  const isChanged = computed(() => {
    const { certificate: files, privateKey, certificatePassword } = values.value;
    return (
      files.length > 0 ||
      privateKey.length > 0 ||
      certificatePassword !== loaded.value.certificatePassword ||
      isChangedBeyondFiles()
    );
  });

  const isOther = computed(() =>
    isOtherEnvironment({ provider: provider(), option: option.value, values: values.value, base: current.value }),
  );
  /** The keys of one environment are none in the other. */
  const savedSecrets = computed(() => new Set(isOther.value ? [] : current.value?.savedSecrets));
  // With "pk1" stored, a move to the other environment empties the field, and moving back puts
  // "pk1" in again; a key typed by hand survives both. The sync flush runs this within the
  // assignment that flips isOther, so code that reads values next already sees the result.
  watch(
    isOther,
    (isIt) => {
      const { publicKey } = loaded.value;
      if (isIt && values.value.publicKey === publicKey) values.value.publicKey = "";
      else if (!isIt && !values.value.publicKey) values.value.publicKey = publicKey;
    },
    { flush: "sync" },
  );

  function fill(connection?: IntegrationJson) {
    values.value = loadValues(provider(), fields.value, connection);
    loaded.value = cloneDeep(values.value);
    optionKey.value = openedOption.value = startingOption(options.value, connection);
    activation.value = activationOf(connection);
  }

  function markSaved() {
    loaded.value = cloneDeep(values.value);
    openedOption.value = optionKey.value;
  }

  /** Takes over a colleague's newer changes, except in fields that were changed here. */
  function takeNewer(stored: IntegrationJson) {
    // A three-way merge: opened as "Loja" and untouched, a stored "Loja 2" is taken; typed over as
    // "Loja SP", the typed name stays.
    const [typed, before, now] = [values.value, loaded.value, loadValues(provider(), fields.value, stored)];
    const newer = <Value>(mine: Value, opened: Value, theirs: Value) => (mine === opened ? theirs : mine);
    values.value = {
      ...typed,
      connectionName: newer(typed.connectionName, before.connectionName, now.connectionName),
      clientId: inputs.value.isToken ? typed.clientId : newer(typed.clientId, before.clientId, now.clientId),
      publicKey: newer(typed.publicKey, before.publicKey, now.publicKey),
      environment: newer(typed.environment, before.environment, now.environment),
      connectionFields: Object.fromEntries(
        Object.entries(typed.connectionFields).map(([key, value]) => [
          key,
          newer(value, before.connectionFields[key], now.connectionFields[key]),
        ]),
      ),
    };
    // The server's values become the baseline, so a field that was kept as typed still differs
    // from it and counts as changed. The activation is taken from the server without any such
    // comparison.
    loaded.value = now;
    activation.value = activationOf(stored);
  }

  const record = () =>
    buildRecord({
      provider: provider(),
      option: option.value,
      fields: fields.value,
      values: values.value,
      base: current.value,
      activationStatus: activation.value,
    });

  /** The record with the chosen certificate in it, and the paths under which that is stored. */
  async function withFiles(): Promise<{ integration: IntegrationJson; paths: string[] }> {
    const integration = record();
    const {
      certificate: [file],
      privateKey: [keyFile],
      certificatePassword,
    } = values.value;
    if (!inputs.value.certificate || (!file && !keyFile)) return { integration, paths: [] };
    // Password and type travel with the certificate file; a key file sent alone leaves the stored
    // ones as they are.
    const certificateConfig = {
      ...integration.certificateConfig,
      ...(file && { certificate: await getBase64(file), certificatePassword, certificateType: kindOf(file) }),
      ...(keyFile && inputs.value.keyFile && { privateKey: await getBase64(keyFile) }),
    };
    // These go out as the update mask. Each path has to appear under the same condition as its
    // content above; choices that do not apply give undefined or false and are filtered out.
    const paths = [
      file && "certificate_config.certificate",
      keyFile && inputs.value.keyFile && "certificate_config.private_key",
    ].filter((path): path is string => Boolean(path));
    return { integration: { ...integration, certificateConfig }, paths };
  }

  return {
    optionKey,
    options,
    option,
    fields,
    inputs,
    values,
    loaded,
    certificate,
    activation,
    isChanged,
    savedSecrets,
    isChangedBeyondFiles,
    fill,
    markSaved,
    takeNewer,
    record,
    withFiles,
  };
}
