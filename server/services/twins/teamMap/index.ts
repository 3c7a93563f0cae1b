export { virtualContract, virtualNodeContext } from './nodes.ts';
export { virtualTree } from './tree.ts';
