/*
 * Loads the devices through the service and removes them, singly or several at once. `loadDevices`
 * fills `devices`; the ticks in `deviceSelection`, kept by device id, pick the rows in `ticked`,
 * which the removal of several works on. Both removals ask first, then call the service, report
 * the outcome and load the list anew, so that the rows shown come from the server and not from a
 * local change.
 */
import { computed, ref, shallowRef } from "vue";
import type { DeviceJson } from "#schema/user/user_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork, useWorks } from "@/core/dialogs/useWork";
import { type DeviceRow, toDeviceRow } from "@/modules/identity/users/DeviceService";
import type { UserService } from "@/modules/identity/shared/UserService";
import { getErrorMessage } from "@/core/services/errors";

const ask = async (question: string, title: string) => await agrees($confirm(question, { title, type: "warning" }));

/** The devices that are spared the second code, and their removal. */
export function useOwnDevices(service: UserService) {
  // Replaced as a whole by a load; a change inside a row would not be noticed by the screen.
  const devices = shallowRef<DeviceRow[]>([]);
  const deviceSelection = ref<Record<string, boolean>>({});
  const load = useLoad("", "notice");
  const workOnDevice = useWorks("", "notice");
  const removalOfSeveral = useWork("", "notice");
  const loadingDevices = computed(() => load.isBusy);
  // The rows are filtered, not the ticks, so a tick whose device is no longer listed counts for
  // nothing.
  const ticked = computed(() => devices.value.filter(({ id }) => deviceSelection.value[id!]));

  async function loadDevices(): Promise<void> {
    const take = (found: DeviceJson[]) => (devices.value = found.map(toDeviceRow));
    await load.run(() => service.listDevices(), take, { failed: "Não foi possível carregar os dispositivos." });
  }

  async function confirmRevokeDevice({ id = "", name, current }: DeviceRow): Promise<void> {
    const question = current
      ? "Este é o dispositivo atual. Ao removê-lo, um novo código será exigido no próximo acesso. Deseja continuar?"
      : `Remover o dispositivo "${name || "desconhecido"}"?`;
    if (!(await ask(question, "Remover dispositivo"))) return;
    // When `revokeDevice` rejects, neither the message nor the reload is reached.
    const remove = async () => {
      const { msg } = await service.revokeDevice(id);
      $showMessage({ message: msg || "Dispositivo removido.", type: "success" });
      await loadDevices();
    };
    await workOnDevice(id).run(remove, { failed: "Não foi possível remover o dispositivo." });
  }

  async function confirmRevokeSelectedDevices(): Promise<void> {
    // Taken before the question, so that ticks changed while it is open don't alter what it
    // announced.
    const chosen = ticked.value;
    const count = chosen.length;
    if (count === 0) return;
    const question = chosen.some(({ current }) => current)
      ? `Remover ${count} dispositivo(s), incluindo este? Um novo código será exigido no próximo acesso.`
      : `Remover ${count} dispositivo(s)?`;
    if (!(await ask(question, "Remover dispositivos"))) return;
    await removalOfSeveral.run(async () => {
      // One refusal must not hide how the others went, so `allSettled` waits for all of them. Of 3
      // devices with one rejected, the message reads "2 removido(s); 1 não: …", with the reason of
      // the first failure.
      const results = await Promise.allSettled(chosen.map(({ id }) => service.revokeDevice(id!)));
      deviceSelection.value = {};
      const failed = results.filter((result) => result.status === "rejected");
      if (failed.length) {
        const message = `${count - failed.length} removido(s); ${failed.length} não: ${getErrorMessage(failed[0]!.reason)}`;
        $showMessage({ message, type: "error" });
      } else {
        $showMessage({ message: `${count} dispositivo(s) removido(s).`, type: "success" });
      }
      await loadDevices();
    });
  }

  return {
    devices,
    deviceSelection,
    loadingDevices,
    ticked,
    loadDevices,
    confirmRevokeDevice,
    confirmRevokeSelectedDevices,
  };
}
