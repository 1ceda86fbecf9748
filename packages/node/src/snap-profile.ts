/** Where a browser from the snap store keeps the profile of Mivo's page, in the snap's folder below the person's home. */
export const PROFILE_IN_SNAP = "common/mivo";
