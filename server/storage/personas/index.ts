export {
  AGENTS_DIR,
  agentIds,
  agentName,
  BUILT_IN_AGENTS_DIR,
  DELETED_BUILT_INS_FILE,
  deletedAgentIds,
  deletePersonaFile,
  formerAgentNames,
  isUsedAgentId,
  parseAgentMd,
  personaFile,
  readAgentMd,
  usedAgentIds,
  writeAgentMd,
} from './files.ts';
export { parsePersona, type StoredAgent } from './format.ts';
