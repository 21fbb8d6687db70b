export {
  changeInvitation,
  issueInvitation,
  listOpenInvitations,
  revokeInvitationsTo,
  type Invitation,
} from "./invitationStore.ts";
