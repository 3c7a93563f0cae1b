export * from './businesses.ts';
export { setContract } from './contract.ts';
export { addDataRef, removeDataRef, replaceNodeKnowledge } from './knowledge.ts';
export {
  attachMount,
  canMountDriveTable,
  detachMount,
  getMountTableConfig,
  MOUNT_TYPES,
  setMountTableConfig,
} from './mounts.ts';
export { createLink, createNode, deleteLink, moveNode, reorderNode, updateNode } from './nodes.ts';
export { deleteBusiness, deleteNode, deletePipeline } from './removal.ts';
export { readTree } from './tree.ts';
