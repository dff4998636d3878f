/** Folders, audiences and texts, whose names are copied to what is made with them. */
import { FolderSchema } from "#schema/folder/folder_pb.js";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { AutomationSchema } from "#schema/marketing_automation/marketing_automation_pb.js";
import { bearsName } from "../../core/names.ts";

// Three record types point to a folder by `folderId` and carry its name in `folderName`; these
// links alone set `endsWithIt`.
for (const by of [CampaignSchema, CreativeSchema, SegmentSchema])
  bearsName({ of: FolderSchema, by, at: "folderId", name: "folderName", endsWithIt: true });
// Campaigns and automations use the same two members for their segment, so one loop serves both.
for (const by of [CampaignSchema, AutomationSchema])
  bearsName({ of: SegmentSchema, by, at: "segmentId", name: "segmentName" });
// Of these types, campaigns alone refer to a creative.
bearsName({ of: CreativeSchema, by: CampaignSchema, at: "creativeId", name: "creativeName" });
