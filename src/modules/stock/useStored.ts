import type { Ref } from "vue";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import type { AnyService } from "@/core/services/BaseService";

/**
 * Runs a step whose answer the server already holds, so that it is no unsaved change. A new document is stored first,
 * once, however many steps wait for it.
 */
export function useStored(service: AnyService, screen: Readonly<Ref<InstanceType<typeof CrudScreen> | null>>) {
  let creating: Promise<unknown> | undefined;
  return async <Result>(step: () => Promise<Result>): Promise<Result> => {
    if (!service.record.id)
      await (creating ??= Promise.resolve(screen.value!.save({ quietly: true })).finally(() => (creating = undefined)));
    let result!: Result;
    await screen.value!.formDetail.absorb(async () => (result = await step()));
    return result;
  };
}
