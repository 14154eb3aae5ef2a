-- The tables of a shop with `shop.orders` orders, of three years. Where they go, the demo says.

CREATE FUNCTION dice(purpose int, number int, sides int) RETURNS int LANGUAGE sql IMMUTABLE
  RETURN (hashint8extended(number, purpose) & 2147483647) % sides;
CREATE FUNCTION one_of(purpose int, number int, texts text[]) RETURNS text LANGUAGE sql IMMUTABLE
  RETURN texts[1 + dice(purpose, number, cardinality(texts))];
CREATE FUNCTION price_of(item int) RETURNS int LANGUAGE sql IMMUTABLE RETURN 1 + item * 37 % 199;

CREATE TABLE customers (id int PRIMARY KEY, name varchar(20), country varchar(20));
INSERT INTO customers
SELECT id, one_of(1, id, '{Amara,Bruno,Chen,Dana,Emil,Farah,Goran,Hana,Ines,Jonas,Kofi,Lena,Milo,Noor,Otto,Priya,Zoë}')
           || ' ' || one_of(2, id, '{Berg,Costa,Diallo,Haddad,Ito,Jensen,Kaya,Lopez,Novak,Okafor,Park,Rossi,Weiß}'),
       one_of(3, id, '{Brazil,Canada,Ghana,India,Japan,Norway,Spain}')
FROM generate_series(1, greatest(1, current_setting('shop.orders')::int / 20)) id;

CREATE TABLE items (id int PRIMARY KEY, name varchar(20), price int);
INSERT INTO items
SELECT id, one_of(4, id, '{black,blue,green,grey,red,white,yellow}') || ' ' ||
           one_of(5, id, '{backpack,bicycle,blanket,chair,clock,kettle,lamp,radio,scarf,teapot,umbrella}'), price_of(id)
FROM generate_series(1, 1000) id;

CREATE TABLE orders (id int, day date, customer int, item int, pieces int2, amount int, delivery varchar(10))
  PARTITION BY RANGE (day);
CREATE TABLE old_orders PARTITION OF orders FOR VALUES FROM (MINVALUE) TO ('2024-07-01');
CREATE TABLE new_orders PARTITION OF orders FOR VALUES FROM ('2024-07-01') TO (MAXVALUE);
INSERT INTO orders
SELECT id, date '2023-01-01' + ((id - 1)::int8 * 1096 / current_setting('shop.orders')::int)::int,
       1 + dice(6, id, (SELECT count(*)::int FROM customers)), item, pieces, pieces * price_of(item),
       one_of(9, id, '{collected,courier,post}')
FROM (SELECT id, 1 + dice(7, id, 1000) AS item, 1 + dice(8, id, 5) AS pieces
      FROM generate_series(1, current_setting('shop.orders')::int) id) AS made;
ALTER TABLE orders ADD PRIMARY KEY (id, day);
CREATE INDEX by_customer ON orders (customer);
