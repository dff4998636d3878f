import { ref, shallowRef, toRef } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import type { CampaignPreview, CampaignService } from "../shared/CampaignService";

/** The open campaign as one of its contacts gets it. Only the newest request counts. */
export function useCampaignPreview(service: CampaignService) {
  const preview = shallowRef<CampaignPreview>(service.mapCampaignPreview());
  const selectedContactId = ref("");
  const reading = useLoad();
  const clear = () => void (preview.value = service.mapCampaignPreview());

  async function load(contactId = selectedContactId.value): Promise<void> {
    const { id, creativeId, segmentId } = service.record;
    if (!id || !creativeId || !segmentId) {
      reading.drop();
      return clear();
    }
    await reading.run(
      () => service.getCampaignPreview(id, { contactId, limit: 20 }),
      (answer) => {
        preview.value = answer;
        const next = answer.selectedContact?.id || answer.contacts[0]?.id || "";
        if (next !== selectedContactId.value) selectedContactId.value = next;
      },
      { lost: clear },
    );
  }

  return { preview, selectedContactId, isLoading: toRef(reading, "isBusy"), load };
}
