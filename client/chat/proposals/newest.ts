import { reactive } from 'vue';

/**
 * How many plans and cards were proposed so far. A dialog gives way to the next proposal of its kind, unless the user is
 * at work in it.
 */
export const proposed = reactive({ plan: 0, card: 0 });
