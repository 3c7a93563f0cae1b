export * from './building.ts';
export { fill, hasArrived, NOT_TYPED, slide } from './filling.ts';
