TEST(X,Y){}
