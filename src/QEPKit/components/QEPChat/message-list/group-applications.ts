/*
 * Turns the applications for one group into rows with a name and a picture. The service's list
 * covers more than one group, so it is filtered first, then the profiles are fetched in one
 * request and matched by user ID. Request, match and key all take the person from userOf and so
 * agree.
 */
import { QEPGroupService, QEPUserService, type GroupApplicationItem } from "#chat-engine";

/** One person who waits to be let into a group. */
export interface Applicant {
  /** Names are not unique: two people may call themselves the same. */
  readonly key: string;
  readonly nick: string;
  readonly avatar: string;
  readonly application: GroupApplicationItem;
}

export async function loadApplicants(groupID: string): Promise<Applicant[]> {
  const { data } = await QEPGroupService.getInstance().getGroupApplicationList();
  const applications = data.applicationList.filter((item) => item.groupID === groupID);
  // Spares the profile request when nobody waits.
  if (applications.length === 0) return [];

  const userIDList = applications.map(userOf);
  const profiles = await QEPUserService.getInstance().getUserProfile({ userIDList });
  const profileOf = new Map(profiles.data.map((profile) => [profile.userID, profile]));
  return applications.map((application) => {
    const userID = userOf(application);
    // May be missing. The row then shows the user ID, as it does for an empty nickname.
    const profile = profileOf.get(userID);
    return {
      key: keyOf(application),
      nick: profile?.nick || userID || "anonymous",
      avatar: profile?.avatar ?? "",
      application,
    };
  });
}

/**
 * For example "g lin2", the same however often the list is loaded.
 */
export function keyOf(application: GroupApplicationItem): string {
  return `${application.groupID} ${userOf(application)}`;
}

function userOf({ applicationType, applicant, userID }: GroupApplicationItem): string {
  return applicationType === 0 ? applicant : userID;
}
